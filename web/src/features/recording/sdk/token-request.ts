import { sleep } from '@common/sleep.ts'
import type { EventSink } from './callbacks'

const tokenTimeoutMs = 10_000

/** Asks the page for a fresh access token. The first reply wins; a timeout means no token. */
export async function requestToken(
  events: EventSink,
  setToken: (token: string) => void,
): Promise<string | null> {
  if (!events.hasHandlers('onTokenRequired')) return null
  const waiting = new AbortController()
  return new Promise((settle) => {
    const resolve = (token: string) => {
      if (waiting.signal.aborted) return
      waiting.abort()
      setToken(token)
      settle(token)
    }
    sleep(tokenTimeoutMs, waiting.signal).then(
      () => {
        waiting.abort()
        settle(null)
      },
      () => {},
    )
    events.dispatch('onTokenRequired', { resolve })
  })
}
