// Opens an address outside the program: in the system's browser, or where there is none, in a plain Chromium window
// with a profile of its own (a browser's cache keeps addresses, so the profile is never in the user-data folder).
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { chromiumPath, headless } from './browser.ts'

const onPath = (name: string) =>
  (process.env['PATH'] ?? '').split(delimiter).some((folder) => existsSync(join(folder, name)))

export function openOutside(url: string): void {
  if (!/^https?:\/\//.test(url)) return
  if (headless()) {
    console.log(`[shell] Without a display no browser opens. The program asked for this address:\n  ${url}`)
    return
  }
  const isRoot = process.getuid?.() === 0
  if (!isRoot && onPath('xdg-open')) {
    spawn('xdg-open', [url], { stdio: 'ignore', detached: true }).unref()
    return
  }
  const profile = mkdtempSync(join(tmpdir(), 'nalvoscribe-browser-'))
  const browser = spawn(
    chromiumPath(),
    [
      ...(isRoot ? ['--no-sandbox', '--test-type'] : []), // without the second, a bar warns of the first
      `--user-data-dir=${profile}`,
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-background-networking',
      '--disable-sync',
      '--password-store=basic',
      '--window-size=560,720',
      `--app=${url}`,
    ],
    { stdio: 'ignore' },
  )
  const end = () => browser.kill()
  process.once('exit', end)
  browser.once('exit', () => {
    process.off('exit', end)
    rmSync(profile, { recursive: true, force: true })
  })
}
