/*
 * Opens a page that embeds the recording widget, connects it to a local services server, and
 * drives one recording from start to finished note by keyboard. The widget's inside is out of
 * reach for ordinary selectors, so progress is read from the event names that the page writes into
 * its text, and the finished note through the browser's debugging protocol. The pages close before
 * the server they talk to.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { services } from '@services/all.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { openSdkPages, type SdkPages } from './harness/sdk-pages.ts'

let pages: SdkPages
let server: ServicesServer
let page: Page

beforeAll(async () => {
  pages = await openSdkPages('widget-page.html', () => document.querySelector('nalvo-scribe-widget') !== null)
  server = await startServices({ services: services(), port: 0 })
  page = await pages.open(server.url)
})
afterAll(async () => {
  await pages.close()
  await server.close()
})

it('records, pauses and ends by keyboard, and shows sanitised notes', async () => {
  // Looks for the name anywhere in the page's text, so it returns at once for an event that was
  // already shown earlier.
  const heard = (event: string) =>
    page.waitForFunction((name) => document.body.innerText.includes(name), event)
  await page.focus('#start')
  await page.keyboard.press('Enter')
  await heard('onRecordingStart')
  await heard('user_speech')
  // The widget's shadow root is closed, also to this test: its first button pauses, and later resumes.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await heard('onRecordingPause')
  await page.keyboard.press('Enter')
  await heard('onRecordingResume')
  // Either payload would change the page's title if it ran, and the word Rest shows that the text
  // after them is still rendered.
  const data = '# Plan\n\n<img src=x onerror="document.title=1"><script>document.title=2</script>\n\n- Rest'
  // Used here to plant a successful answer, and placed before the recording ends so that the
  // widget finds this note when it asks for the result.
  server.fail({
    method: 'GET',
    path: '/recordings/v2/sessions/sc-',
    status: 200,
    body: {
      session_id: 'x',
      status: 'completed',
      created_at: '',
      audio_files_received: 1,
      audio_files: ['1.mp3'],
      templates: [{ note: { data, status: 'success', document_type: 'custom' } }],
    },
  })
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await heard('onProcessingComplete')
  const held = (await (await fetch(`${server.url}/recording-sessions/held`)).json()) as { files: object }[]
  // On a slow machine the recording is long enough to be split into chunks.
  const count = Object.keys(held[0]!.files).length
  // Without this, a recording with no files would pass the next check with 0 sent and 0 uploaded.
  expect(count).toBeGreaterThan(0)
  expect(held).toMatchObject([{ end: { sent: count, uploaded: count, calls: 1 } }])

  // `pierce` descends into shadow roots, closed ones included, and a depth of -1 fetches the whole
  // tree.
  const tree = await (
    await page.context().newCDPSession(page)
  ).send('DOM.getDocument', { depth: -1, pierce: true })
  const shown = JSON.stringify(tree.root)
  expect(shown).toContain('"nodeValue":"Rest"')
  expect(shown).not.toContain('onerror')
  expect(await page.title()).toBe('Recording widget')
})
