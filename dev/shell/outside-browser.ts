// Opens a URL externally: in the system browser, or if there is none, in a plain Chromium window with its own profile.
// A browser's cache keeps URLs, so that profile is never in the user-data folder.
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findOnPath } from '../system-tools.ts'
import { Browser, headless } from './browser.ts'
import { desk } from './desk.ts'
import { app } from './electron.ts'

export async function openOutside(url: string): Promise<void> {
  if (!/^https?:\/\//.test(url)) return
  if (headless())
    console.log(`[shell] Without a display no browser opens. The program asked for this address:\n  ${url}`)
  else if (process.getuid?.() !== 0 && findOnPath('xdg-open'))
    spawn('xdg-open', [url], { stdio: 'ignore', detached: true }).unref()
  else await openPlainWindow(url)
}

async function openPlainWindow(url: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-browser-'))
  const browser = await Browser.start(folder, null)
  void browser.exited.then(() => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }))
  const { targetId, session } = await browser.openWindow({ width: 560, height: 680 })
  browser.root.when('Target.targetDestroyed', (closed) => {
    if (closed.targetId === targetId) void browser.close()
  })
  // The app's scheme is not registered with the system, so the browser would prompt for a handler
  session.when('Network.requestWillBeSent', ({ request }) => {
    if (!desk.schemes.has(new URL(request.url).protocol.slice(0, -1))) return
    void browser.close().then(() => app.emit('open-url', { preventDefault() {} }, request.url))
  })
  await session.send('Network.enable')
  await session.send('Page.navigate', { url })
}
