/** The page's own objects, which are changed. */
interface PageGlobals {
  location: { href: string }
  fetch: typeof fetch
  XMLHttpRequest: { prototype: PageRequest }
}

interface PageRequest {
  open: (...args: unknown[]) => void
  send: (...args: unknown[]) => void
  setRequestHeader: (name: string, value: string) => void
}

/**
 * Sets the header "app-version" on the page's own requests to the maker's hosts. It is sent to the page as text, so it
 * may use nothing from outside itself.
 */
export function setAppVersionHeader(page: PageGlobals, version: string, domain: string): void {
  const marks = page as PageGlobals & { ['__nalvoAppVersionHeader']?: boolean }
  if (marks['__nalvoAppVersionHeader']) return
  marks['__nalvoAppVersionHeader'] = true

  const isMakers = (url: string) => {
    try {
      const host = new URL(url, page.location.href).hostname
      return host === domain || host.endsWith(`.${domain}`)
    } catch {
      return false
    }
  }

  const ownFetch = page.fetch
  page.fetch = (input, init) => {
    const request = input instanceof Request ? input : null
    const url = input instanceof Request ? input.url : input.toString()
    if (!isMakers(url)) return ownFetch.call(page, input, init)
    const headers = new Headers(request?.headers)
    new Headers(init?.headers).forEach((value, name) => headers.set(name, value))
    headers.set('app-version', version)
    return request
      ? ownFetch.call(page, new Request(request, { ...init, headers }))
      : ownFetch.call(page, input, { ...init, headers })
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
      if (isMakers(this['__nalvoUrl'] ?? '')) this.setRequestHeader('app-version', version)
    } catch {
      // The request is worth more than its header.
    }
    send.apply(this, args)
  }
}

/** Runs `setAppVersionHeader` in the page's own context, as soon as the document can hold a script. */
export function injectAppVersionHeader(version: string, domain: string): void {
  if (!version || !domain) return
  const source = `(${setAppVersionHeader.toString()})(window, ${JSON.stringify(version)}, ${JSON.stringify(domain)})`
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
