// The host's one Chromium instance: launching it, opening windows and accessing the clipboard.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import type * as Electron from 'electron'
import { findChromium, hasDisplay, installAdvice } from '../system-tools.ts'
import { DevToolsPipe, type DevToolsSession } from './devtools.ts'

export interface Target {
  targetId: string
  session: DevToolsSession
}

interface WindowPlace {
  width: number
  height: number
  x?: number | undefined
  y?: number | undefined
}

type Display = Pick<Electron.Display, 'size' | 'workArea' | 'scaleFactor'>

export const headless = () => process.env['SHELL_HEADLESS'] === '1' || !hasDisplay()

export function chromiumPath(): string {
  const path = findChromium()
  if (!path) throw new Error(`Chromium is missing. ${installAdvice('chromium')}`)
  return path
}

function chromiumArguments(profile: string, remoteDebuggingPort: number | null): string[] {
  const microphone = process.env['SHELL_MICROPHONE']
  return [
    // Chromium refuses to run as root with its sandbox; for other users it stays on
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(headless() ? ['--headless'] : []),
    ...(remoteDebuggingPort === null ? [] : [`--remote-debugging-port=${remoteDebuggingPort}`]),
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    '--disable-gpu',
    '--password-store=basic',
    '--use-mock-keychain',
    // RenderDocument: a reload would detach DevTools before the page unloads, and lose the page's last messages
    '--disable-features=Translate,HttpsUpgrades,RenderDocument',
    // Chrome lets a page capture without a click, but Electron may not
    '--enable-features=GetDisplayMediaRequiresUserActivation',
    // Electron opens the system's print dialog at once
    '--disable-print-preview',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--autoplay-policy=no-user-gesture-required',
    '--auto-accept-this-tab-capture',
    ...(microphone
      ? ['--use-fake-device-for-media-stream', `--use-file-for-fake-audio-capture=${microphone}`]
      : []),
    ...(JSON.parse(process.env['SHELL_CHROMIUM_ARGS'] ?? '[]') as string[]),
    // An app window's popups are app windows too: no tabs, no address bar
    '--app=data:text/html,<title>keeper</title>',
  ]
}

export class Browser {
  readonly root: DevToolsSession
  readonly exited: Promise<number | null>
  private readonly pipe: DevToolsPipe
  private readonly profile: string
  private keeper!: Target
  private nextToken = 1

  private constructor(pipe: DevToolsPipe, profile: string) {
    this.pipe = pipe
    this.profile = profile
    this.root = pipe.root
    this.exited = pipe.exited
  }

  static async start(userData: string, remoteDebuggingPort: number | null): Promise<Browser> {
    const profile = join(userData, 'chromium')
    const pipe = new DevToolsPipe(chromiumPath(), chromiumArguments(profile, remoteDebuggingPort))
    const browser = new Browser(pipe, profile)
    const { root } = browser
    await root.send('Target.setDiscoverTargets', { discover: true })
    const targetId = await browser.targetWhere(
      (t) => t.type === 'page' && t.url.startsWith('data:text/html,'),
    )
    browser.keeper = await browser.attach(targetId)
    const { windowId } = await root.send('Browser.getWindowForTarget', { targetId })
    await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
    return browser
  }

  /** The URL for attaching a second DevTools client, if a port was requested. */
  debuggingUrl(): string | null {
    try {
      const port = readFileSync(join(this.profile, 'DevToolsActivePort'), 'utf8').split('\n')[0]
      return `http://127.0.0.1:${port}`
    } catch {
      return null
    }
  }

  /** The first page target that matches, waiting for one if necessary. */
  private targetWhere(matches: (target: Protocol.Target.TargetInfo) => boolean): Promise<string> {
    return new Promise((resolve) => {
      const look = ({ targetInfo }: { targetInfo: Protocol.Target.TargetInfo }) => {
        if (!matches(targetInfo)) return
        for (const stop of stops) stop()
        resolve(targetInfo.targetId)
      }
      const stops = [
        this.root.when('Target.targetCreated', look),
        this.root.when('Target.targetInfoChanged', look),
      ]
      void this.root.send('Target.getTargets').then(({ targetInfos }) => {
        for (const targetInfo of targetInfos) look({ targetInfo })
      })
    })
  }

  private async attach(targetId: string): Promise<Target> {
    const { sessionId } = await this.root.send('Target.attachToTarget', { targetId, flatten: true })
    return { targetId, session: this.pipe.session(sessionId) }
  }

  /** Opens a blank window with this content size. */
  async openWindow(place: WindowPlace): Promise<Target> {
    const { width, height, x, y } = place
    const url = `about:blank#${this.nextToken++}`
    const features = `popup,noopener,width=${width},height=${height}${x === undefined ? '' : `,left=${x},top=${y}`}`
    const created = this.targetWhere((t) => t.type === 'page' && t.url === url)
    await this.keeper.session.send('Runtime.evaluate', {
      userGesture: true,
      expression: `window.open('${url}','_blank','${features}');0`,
    })
    const targetId = await created
    if (headless()) {
      // Headless windows ignore the size passed to window.open
      const { windowId } = await this.root.send('Browser.getWindowForTarget', { targetId })
      const bounds = { width, height, ...(x === undefined ? {} : { left: x, top: y ?? 0 }) }
      await this.root.send('Browser.setWindowBounds', { windowId, bounds })
    }
    return this.attach(targetId)
  }

  /** For a page that is never shown. A truly hidden target has no `printToPDF`, so this is a minimised window. */
  async openHidden(): Promise<Target> {
    const { targetId } = await this.root.send('Target.createTarget', {
      url: `about:blank#${this.nextToken++}`,
      newWindow: true,
      background: true,
      focus: false,
      windowState: 'minimized',
    })
    return this.attach(targetId)
  }

  /** The screen that the windows are on. */
  async display(): Promise<Display> {
    const { result } = await this.keeper.session.send('Runtime.evaluate', {
      returnByValue: true,
      expression: `({
        size: { width: screen.width, height: screen.height },
        workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
        scaleFactor: devicePixelRatio,
      })`,
    })
    return result.value as Display
  }

  /** Writes text, and optionally HTML, to the real clipboard. */
  async copy(text: string, html = ''): Promise<void> {
    const { session } = this.keeper
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    await session.send('Runtime.evaluate', {
      userGesture: true,
      expression: `{
        const put = (event) => {
          event.preventDefault()
          event.clipboardData.setData('text/plain', ${JSON.stringify(text)})
          if (${!!html}) event.clipboardData.setData('text/html', ${JSON.stringify(html)})
        }
        document.body.textContent = '.'
        getSelection().selectAllChildren(document.body)
        addEventListener('copy', put, { once: true })
        document.execCommand('copy')
      }`,
    })
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  }

  kill(): void {
    this.pipe.kill()
  }

  /** The session's cookies for a URL, as a request header. */
  async cookieHeader(url: string): Promise<string> {
    const { cookies } = await this.keeper.session.send('Network.getCookies', { urls: [url] })
    return cookies.map(({ name, value }) => `${name}=${value}`).join('; ')
  }

  async clearCache(): Promise<void> {
    await this.keeper.session.send('Network.clearBrowserCache')
  }

  async clearCookies(): Promise<void> {
    await this.keeper.session.send('Network.clearBrowserCookies')
  }

  async clearDatabases(): Promise<void> {
    await this.keeper.session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'indexeddb' })
  }

  async close(): Promise<void> {
    await Promise.race([this.root.send('Browser.close').catch(() => {}), this.exited])
    await this.exited
  }
}
