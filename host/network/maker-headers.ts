/**
 * Which requests of the windows get the doctor's token.
 *
 * Electron doesn't say which frame an intercepted request came from, and the origin can't tell either: printed HTML
 * and some frames share the application's. But only top-level pages load the bridge script, so it marks their fetch
 * and XHR calls with a key that is new at every launch, and the host swaps that key for the token.
 *
 * The host's own requests carry no key. They get the token only by setting the "auth" header themselves.
 */
import { session } from 'electron'
import { pageKeyHeader } from '../bridge/arguments.ts'
import type { TokenStore } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'

export interface MakerHeaderOptions {
  environment: HostEnvironment
  tokens: Pick<TokenStore, 'getAuthToken'>
  pageKey: string
}

export const hasPageKey = (headers: Headers, pageKey: string) => headers.get(pageKeyHeader) === pageKey

/** Completes the headers of a window's request to one of the maker's hosts. */
export function addMakerHeaders(
  headers: Headers,
  { environment, tokens, pageKey }: MakerHeaderOptions,
): void {
  const token = hasPageKey(headers, pageKey) ? tokens.getAuthToken() : null
  headers.delete(pageKeyHeader)
  if (token && !headers.has('auth')) headers.set('auth', token)
  headers.set('app-version', environment.version)
}

/**
 * Covers marked requests that the header proxy did not take. Electron also runs this hook for the host's own
 * requests, including those that the proxy forwards; they pass unchanged.
 */
export function installHeaderHook(options: MakerHeaderOptions): void {
  const domain = options.environment.settings.makerDomain
  session.defaultSession.webRequest.onBeforeSendHeaders(
    { urls: [`https://api.${domain}/*`, `https://*.${domain}/*`] },
    ({ requestHeaders }, send) => {
      if (!(pageKeyHeader in requestHeaders)) return send({ requestHeaders })
      const headers = new Headers(requestHeaders)
      addMakerHeaders(headers, options)
      send({ requestHeaders: Object.fromEntries(headers) })
    },
  )
}
