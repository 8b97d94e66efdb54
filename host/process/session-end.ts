import { session } from 'electron'
import { Listeners } from '../../common/listeners.ts'
import { belongsToDomain } from '../../common/maker-url.ts'

export interface CompletedRequest {
  method: string
  url: string
  statusCode: number
}

/**
 * Watches the windows' requests for the server's confirmation that a recording session has ended. Failed calls don't
 * count, since the page may retry them. Nor do responses from other hosts: audio that is marked as sent is deleted at
 * sign-out.
 */
export function createSessionEnds(makerDomain: string) {
  const ended = new Listeners<[sessionId: string]>()

  function requestCompleted({ method, url, statusCode }: CompletedRequest): void {
    if (method !== 'POST' || statusCode < 200 || statusCode > 299) return
    if (!belongsToDomain(url, makerDomain)) return
    const [, id] = /\/sessions\/([^/]+)\/end$/.exec(new URL(url).pathname) ?? []
    if (id) ended.emit(decodeURIComponent(id))
  }

  return {
    ended,
    /** The header proxy calls this too, since `webRequest` may not report the requests that it forwards. */
    requestCompleted,
    watch(): void {
      const filter = { urls: ['http://*/*', 'https://*/*'] }
      session.defaultSession.webRequest.onCompleted(filter, requestCompleted)
    },
  }
}
