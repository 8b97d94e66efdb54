import type { BridgeObjects } from './contract.ts'

/** The page's globals that get patched, or are used for it. */
interface PageGlobals {
  location: { href: string }
  fetch: typeof fetch
  XMLHttpRequest: { prototype: PageRequest }
  networkApi: Pick<BridgeObjects['networkApi'], 'abort'>
}

interface PageRequest {
  open: (...args: unknown[]) => void
  send: (...args: unknown[]) => void
  setRequestHeader: (name: string, value: string) => void
}

interface RequestHeaderSettings {
  version: string
  /** The maker's domain. */
  domain: string
  pageKey: [header: string, key: string]
  requestIdHeader: string
}

/**
 * Sets "app-version" and the page key on the page's own requests to the maker's hosts. Each `fetch` also gets an id, by
 * which the host aborts it when the page does: Electron doesn't tell the host. This function is injected as source text,
 * so it must not refer to anything outside itself.
 */
export function setRequestHeaders(
  page: PageGlobals,
  { version, domain, pageKey, requestIdHeader }: RequestHeaderSettings,
): void {
  const marks = page as PageGlobals & { ['__nalvoAppVersionHeader']?: boolean }
  if (marks['__nalvoAppVersionHeader']) return
  marks['__nalvoAppVersionHeader'] = true

  const parse = (url: string) =>
    URL.canParse(url, page.location.href) ? new URL(url, page.location.href) : null
  /** The host removes the page key and the id, and only sees HTTPS requests. */
  const passesHost = (url: string) => parse(url)?.protocol === 'https:'

  const headersFor = (url: string): [string, string][] => {
    const hostname = parse(url)?.hostname
    if (hostname !== domain && !hostname?.endsWith(`.${domain}`)) return []
    return passesHost(url) ? [['app-version', version], pageKey] : [['app-version', version]]
  }

  const ownFetch = page.fetch
  page.fetch = (input, init) => {
    const request = input instanceof Request ? input : null
    const url = input instanceof Request ? input.url : input.toString()
    // Presigned storage URLs can be on the maker's domain too. Callers opt out with `credentials: 'omit'`.
    const added = (init?.credentials ?? request?.credentials) === 'omit' ? [] : headersFor(url)
    // A page can't give up a request that is meant to outlive it.
    const outlivesPage = init?.keepalive ?? request?.keepalive
    const id = passesHost(url) && !outlivesPage ? crypto.randomUUID() : null
    if (id) added.push([requestIdHeader, id])
    if (!added.length) return ownFetch.call(page, input, init)
    const headers = new Headers(request?.headers)
    new Headers(init?.headers).forEach((value, name) => headers.set(name, value))
    for (const [name, value] of added) headers.set(name, value)
    const response = request
      ? ownFetch.call(page, new Request(request, { ...init, headers }))
      : ownFetch.call(page, input, { ...init, headers })
    if (id) response.catch(() => page.networkApi.abort(id))
    return response
  }

  type MarkedRequest = PageRequest & { ['__nalvoUrl']?: string }
  const requests = page.XMLHttpRequest.prototype
  const { open, send } = requests
  requests.open = function (this: MarkedRequest, ...args) {
    this['__nalvoUrl'] = String(args[1])
    open.apply(this, args)
  }
  requests.send = function (this: MarkedRequest, ...args) {
    try {
      for (const [name, value] of headersFor(this['__nalvoUrl'] ?? '')) this.setRequestHeader(name, value)
    } catch {
      // Send the request even if a header can't be set.
    }
    send.apply(this, args)
  }
}

/** Adds the version header and the page key: runs `setRequestHeaders` in the page once it can hold a script. */
export function injectAppVersionHeader(settings: RequestHeaderSettings): void {
  if (!settings.version || !settings.domain) return
  const source = `(${setRequestHeaders.toString()})(window, ${JSON.stringify(settings)})`
  const inject = () => {
    const parent = document.head ?? document.documentElement
    if (!parent) return false
    const script = document.createElement('script')
    script.textContent = source
    parent.append(script)
    script.remove()
    return true
  }
  if (inject()) return
  const injectOnce = () => {
    if (!inject()) return
    observer.disconnect()
    document.removeEventListener('DOMContentLoaded', injectOnce)
  }
  const observer = new MutationObserver(injectOnce)
  observer.observe(document, { childList: true })
  document.addEventListener('DOMContentLoaded', injectOnce)
}
