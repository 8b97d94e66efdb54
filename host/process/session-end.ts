import { session } from 'electron'

/**
 * Sees among the windows' requests when the server has confirmed the end of a recording session. A refused call
 * doesn't count, since the page may well repeat it.
 */
export function watchSessionEnds(ended: (sessionId: string) => void): void {
  const filter = { urls: ['http://*/*', 'https://*/*'] }
  session.defaultSession.webRequest.onCompleted(filter, ({ method, statusCode, url }) => {
    if (method !== 'POST' || statusCode < 200 || statusCode > 299) return
    const [, id] = /\/sessions\/([^/]+)\/end$/.exec(new URL(url).pathname) ?? []
    if (id) ended(decodeURIComponent(id))
  })
}
