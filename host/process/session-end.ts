import { session } from 'electron'
import { Listeners } from '../../common/listeners.ts'
import { belongsToDomain } from '../../common/maker-url.ts'

export interface AnsweredRequest {
  method: string
  url: string
  statusCode: number
}

/**
 * Sees among the windows' requests when the server has confirmed the end of a recording session. A refused call
 * doesn't count, since the page may well repeat it. Neither does any other host's answer: audio that counts as sent is
 * deleted at sign-out.
 */
export function createSessionEnds(makerDomain: string) {
  const ended = new Listeners<[sessionId: string]>()

  function requestAnswered({ method, url, statusCode }: AnsweredRequest): void {
    if (method !== 'POST' || statusCode < 200 || statusCode > 299) return
    if (!belongsToDomain(url, makerDomain)) return
    const [, id] = /\/sessions\/([^/]+)\/end$/.exec(new URL(url).pathname) ?? []
    if (id) ended.emit(decodeURIComponent(id))
  }

  return {
    ended,
    /** Also told of the requests that the host forwards for its windows: the session may not show those. */
    requestAnswered,
    watch(): void {
      const filter = { urls: ['http://*/*', 'https://*/*'] }
      session.defaultSession.webRequest.onCompleted(filter, requestAnswered)
    },
  }
}
