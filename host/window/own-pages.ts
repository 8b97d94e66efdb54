import { isAbsolute, relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { shell, type BrowserWindow, type BrowserWindowConstructorOptions } from 'electron'

/** Whether a URL is one of the application's own pages. Only those get the bridge and may call the host. */
export type IsOwnPage = (url: string) => boolean

export function createIsOwnPage(options: {
  /** Path of the folder that holds the host's own pages. */
  ownFolder: string
  webServerUrl: () => string | null
}): IsOwnPage {
  /** Remembered, since a loaded page is still the application's own after the server has stopped. */
  let servedOrigin: string | null = null
  return (url) => {
    const parsed = URL.canParse(url) ? new URL(url) : null
    if (!parsed) return false
    if (parsed.protocol === 'file:') return isInFolder(options.ownFolder, parsed)
    const served = options.webServerUrl()
    if (served) servedOrigin = new URL(served).origin
    return parsed.origin === servedOrigin
  }
}

/** Compared as paths: the browser and Node escape different characters in a URL, and Windows ignores case. */
function isInFolder(folder: string, file: URL): boolean {
  try {
    const path = relative(folder, fileURLToPath(file))
    return !isAbsolute(path) && path.split(sep)[0] !== '..'
  } catch {
    return false // not a local path
  }
}

/** Opens an HTTP(S) URL in the system's browser; anything else is ignored. */
export function openInBrowser(url: string): void {
  const scheme = URL.canParse(url) ? new URL(url).protocol : ''
  if (scheme === 'https:' || scheme === 'http:') void shell.openExternal(url).catch(() => {})
}

/**
 * Keeps a window on the application's pages: other web URLs open in the system's browser. The print settings open in a
 * window of their own.
 */
export function keepOnOwnPages(
  window: BrowserWindow,
  isOwnPage: IsOwnPage,
  /** Returns null if that window is open already. */
  ownWindow: () => BrowserWindowConstructorOptions | null,
): void {
  const page = window.webContents
  const guard = (event: { preventDefault(): void }, url: string) => {
    if (isOwnPage(url)) return
    event.preventDefault()
    openInBrowser(url)
  }
  page.on('will-navigate', guard)
  // Embedded frames may redirect anywhere; they get no bridge.
  page.on('will-redirect', (event, url) => {
    if (event.isMainFrame) guard(event, url)
  })
  page.setWindowOpenHandler(({ url }) => {
    if (!isOwnPage(url)) openInBrowser(url)
    const options = isOwnPage(url) && isPrintSettings(url) && ownWindow()
    return options ? { action: 'allow', overrideBrowserWindowOptions: options } : { action: 'deny' }
  })
}

function isPrintSettings(url: string): boolean {
  return /^\/settings\/print(\.html)?\/?$/.test(new URL(url).pathname)
}
