/** Counts each doctor's successful sends of the day on this computer. WhatsApp flags accounts that send too many. */
import type { WhatsAppDocument } from '@bridge/contract.ts'
import { Listeners } from '@common/listeners.ts'
import { localDayText } from '@common/local-day.ts'
import { getStorage, type WhatsAppAdapter } from '@/core/platform'
import { useAppStore } from '@/core/store'

export const WHATSAPP_DAILY_LIMIT = 20
/** From this count on, sharing first shows a warning about the limit. */
export const WHATSAPP_DAILY_WARNING = 10

const counted = new Listeners()
let sendsInFlight = 0

const storageKey = () =>
  `whatsapp_rx_daily_sends:${useAppStore.getState().loggedInUserDetails?.oid || 'default'}`

const today = () => localDayText(new Date())

export function getWhatsAppDailyCount(): number {
  try {
    const { date, count } = JSON.parse(getStorage().local.get(storageKey()) ?? '{}') as Record<
      string,
      unknown
    >
    return date === today() && typeof count === 'number' ? count : 0
  } catch {
    return 0
  }
}

/** Sends in flight count too, or several at once could all take the last slot. */
export const isWhatsAppDailyLimitReached = () =>
  getWhatsAppDailyCount() + sendsInFlight >= WHATSAPP_DAILY_LIMIT

export const subscribeWhatsAppDailyCount = (listener: () => void) => counted.add(listener)

function countWhatsAppSend(): void {
  getStorage().local.set(storageKey(), JSON.stringify({ date: today(), count: getWhatsAppDailyCount() + 1 }))
  counted.emit()
}

/** Sends the document and counts it. Check `isWhatsAppDailyLimitReached` right before. */
export async function sendAndCount(whatsApp: WhatsAppAdapter, document: WhatsAppDocument) {
  sendsInFlight++
  const result = await whatsApp.sendDocument(document).finally(() => sendsInFlight--)
  if (result.success) countWhatsAppSend()
  return result
}
