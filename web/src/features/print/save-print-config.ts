import { SerialQueue } from '@common/serial-queue.ts'
import { withAuthRetry } from '@/core/request'
import { getSDK } from '@/features/recording/engine'
import { broadcastPrintConfigUpdated } from './print-config-notice'

export interface PrintConfigUpdate {
  request_type: 'user'
  data: Record<string, unknown>
}

/** A slow save that arrives after the next one would bring the earlier choice back. */
const saves = new SerialQueue()

/** Writes part of the print configuration and tells every window. False when it was not saved. */
export async function savePrintConfig(update: PrintConfigUpdate, label: string): Promise<boolean> {
  try {
    const { ok } = await saves.run(() => withAuthRetry(() => getSDK().sessions.updateConfig(update), label))
    if (!ok) return false
  } catch (error) {
    console.error(`[print] ${label} failed`, error)
    return false
  }
  broadcastPrintConfigUpdated()
  return true
}
