// Opens an address outside the program: in the system's browser, or where there is none, in a plain Chromium window
// with a profile of its own (a browser's cache keeps addresses, so the profile is never in the user-data folder).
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
  // The system doesn't know the program's scheme: the browser would ask what to open its links with
  session.when('Network.requestWillBeSent', ({ request }) => {
    if (!desk.schemes.has(new URL(request.url).protocol.slice(0, -1))) return
    void browser.close().then(() => app.emit('open-url', { preventDefault() {} }, request.url))
  })
  await session.send('Network.enable')
  await session.send('Page.navigate', { url })
}
