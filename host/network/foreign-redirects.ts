import type { IsOwnPage } from '../window/own-pages.ts'
import type { DirectRequest } from './direct-request.ts'

/**
 * How the proxy treats a redirect to another origin. Electron applies no CORS to intercepted requests, so a foreign
 * frame could read whatever the host fetched for it, even from the clinic's own network. Its fetch or XHR fails. Its
 * pictures, scripts and pages get the redirect itself, which the browser follows under its own rules; disguising a
 * fetch as one of those therefore gains nothing over asking the other origin directly.
 */
export function redirectRule(
  request: Request,
  isOwnPage: IsOwnPage,
): NonNullable<DirectRequest['redirects']> {
  const { headers } = request
  // A frame can hide these, but can't claim another origin.
  const sender = headers.get('origin') ?? headers.get('referer') ?? request.referrer
  if (isOwnPage(sender)) return 'follow'
  return isFetch(request) ? 'same-origin-or-fail' : 'same-origin'
}

function isFetch({ headers, url }: Request): boolean {
  const destination = headers.get('sec-fetch-dest')
  if (destination) return destination === 'empty'
  // Electron intercepts before that header is added. Scripts, fonts and media accept anything, as a fetch does.
  const isEmbedded =
    /^(text\/html|text\/css|image\/)/.test(headers.get('accept') ?? '') ||
    /\.(m?js|woff2?|[ot]tf)$/.test(new URL(url).pathname) ||
    headers.has('range')
  return !isEmbedded
}
