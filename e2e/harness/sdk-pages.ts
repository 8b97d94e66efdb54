/** A page of the recording SDK or its client in Chromium, with a spoken consultation as its microphone. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { servePage } from '../../dev/serve-page.ts'
import { chromiumPath } from '../../dev/shell/browser.ts'
import { writeSpeech } from '../../dev/speech.ts'

/**
 * Pages from one instance share its browser process, page server and speech file.
 */
export interface SdkPages {
  /** Opens a page with its own browser profile, pointed at this service. */
  open(serviceUrl: string, options?: string): Promise<Page>
  /**
   * Closes the browser with every page still open in it, so no page of this instance works
   * afterwards.
   */
  close(): Promise<void>
}

/**
 * The readiness check runs inside the page, so it can't use variables of the calling test.
 */
export async function openSdkPages(
  name = 'sdk-page.html',
  isReady: () => boolean = () => 'sdkPage' in window,
): Promise<SdkPages> {
  const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-speech-'))
  const speech = join(folder, 'speech.wav')
  writeSpeech(speech)
  const served = await servePage(name)
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    args: [
      '--no-sandbox',
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream',
      `--use-file-for-fake-audio-capture=${speech}`,
    ],
  })
  return {
    async open(serviceUrl, options = '') {
      // A new context keeps the storage and cookies of one page from the next.
      const context = await browser.newContext()
      const page = await context.newPage()
      if (process.env['E2E_VERBOSE']) page.on('console', (line) => console.log(line.text()))
      // The options go in as they are, so they must already be query text such as "a=1&b=2".
      await page.goto(`${served.url}?service=${serviceUrl}&${options}`)
      await page.waitForFunction(isReady)
      return page
    },
    async close() {
      // The browser goes first, because its pages use the server and its microphone reads the
      // speech file.
      await browser.close()
      await served.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
