/** Tells every window that the letterhead or the print layout changed. */
import { resetCacheBuster } from './cache-buster'

const CHANNEL = 'print-config-updates'
const NOTICE = { type: 'print-config-updated', from: crypto.randomUUID() }

const hasChannels = () => typeof BroadcastChannel === 'function'
let poster: BroadcastChannel | null = null

export function broadcastPrintConfigUpdated(): void {
  resetCacheBuster()
  if (!hasChannels()) return
  poster ??= new BroadcastChannel(CHANNEL)
  poster.postMessage(NOTICE)
}

/** Also fires for notices from this window, with `isOwn`. Returns the unsubscribe function. */
export function onPrintConfigUpdated(callback: (isOwn: boolean) => void): () => void {
  if (!hasChannels()) return () => {}
  const channel = new BroadcastChannel(CHANNEL)
  channel.addEventListener('message', ({ data }: MessageEvent<Partial<typeof NOTICE> | null>) => {
    if (data?.type !== NOTICE.type) return
    resetCacheBuster()
    callback(data.from === NOTICE.from)
  })
  return () => channel.close()
}
