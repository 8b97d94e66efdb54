/** Tests of the records client and the document viewer that need a real browser. They run on the gallery's pages. */
import { expect, it, afterAll, beforeAll, onTestFinished } from 'vitest'
import { medicalRecords, RecordStore } from '@services/records/index.ts'
import { sampleDoctor, samplePatients } from '@services/sample/people.ts'
import { htmlFile, pdfFile } from '@services/sample/records/files.ts'
import { sampleRecordIds } from '@services/sample/records/index.ts'
import { startServices } from '@services/server.ts'
import { openSdkPages, type SdkPages } from './harness/sdk-pages.ts'

/**
 * Names whose records are meant. It is spread into the options of each client call, so its field
 * names are part of what the client expects.
 */
interface Scope {
  bid: string
  patientId: string
}
/** The gallery's test hooks. */
declare function newRecordsClient(): {
  addDocument(options: object): Promise<{ message?: string }>
  editDocument(options: Scope & { documentId: string; data: object }): Promise<void>
  listLocalDocuments(options: Scope): Promise<{ sync_state: string; metadata: { thumbnail?: string } }[]>
}

/**
 * Must stay plain data, since it is passed into the page as an argument.
 */
const john = { bid: sampleDoctor.workspaceId, patientId: samplePatients.john.oid }

let pages: SdkPages
beforeAll(async () => {
  // The predicate tests for the global that the tests call inside the page. Three minutes are
  // allowed for this hook.
  pages = await openSdkPages('gallery.html', () => 'newRecordsClient' in window)
}, 180_000)
afterAll(() => pages.close())

/**
 * Gives each test its own store, server and page, so faults, logs and edited records don't reach
 * the next test. Only the opened gallery is shared. Port 0 lets the system pick a free port.
 */
async function setUp() {
  const store = new RecordStore()
  const services = await startServices({ services: medicalRecords(store), port: 0 })
  const page = await pages.open(services.url, 'screen=loading')
  onTestFinished(async () => {
    // The browser context goes first, so the page no longer sends requests when its server closes.
    await page.context().close()
    await services.close()
  })
  return {
    store,
    services,
    page,
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    // The id goes into the address as it is, which lets a caller append further parameters, as the
    // PDF test does with "&vital=".
    showRecord: (id: string) =>
      page.goto(new URL(`?service=${services.url}&screen=record&id=${id}`, page.url()).href),
  }
}

/** Runs in the page: uploads five photos while further clients are built and the records are edited. */
async function addPhotos(scope: Scope) {
  // This function is serialised and run in the browser, so it can use only its argument and the
  // page's globals, not the imports or constants of this module.
  const canvas = new OffscreenCanvas(640, 480)
  canvas.getContext('2d')!.fillRect(0, 0, 100, 100)
  const photo = await canvas.convertToBlob()
  const ids = Array.from({ length: 5 }, () => crypto.randomUUID())
  // Type and size are read from the blob itself, so what is declared matches what is uploaded.
  const declared = [{ contentType: photo.type, file_size: photo.size }]
  // Not awaited here: the upload has to be under way while the edits below are made.
  const adding = newRecordsClient().addDocument({
    ...scope,
    batchRequests: ids.map((document_id) => ({ document_id, files: declared })),
    files: ids.map(() => [photo]),
  })
  // Yields one turn of the event loop, so the upload gets started before the edits come in.
  await new Promise((resolve) => setTimeout(resolve))
  // A new client for each edit, so six clients work on the same five records at once. An edit that
  // overwrote another client's state would show up as a missing tag or thumbnail.
  const edits = ids.map((documentId) =>
    newRecordsClient().editDocument({ ...scope, documentId, data: { tags: ['x'] } }),
  )
  // Waits for the edits too, and fails if one of them fails, but reports only the message of the
  // upload, which is first in the array.
  return (await Promise.all([adding, ...edits]))[0].message
}

it('sends each file once and loses no write, online and across a reload after an outage', async () => {
  const { page, services, store } = await setUp()
  const withThumbnails = async () =>
    (await page.evaluate((scope) => newRecordsClient().listLocalDocuments(scope), john)).filter(
      (one) => one.metadata.thumbnail,
    )
  const settled = async () =>
    (await withThumbnails()).filter((one) => one.sync_state === 'upload_success').length
  // Counts on the server's side, whereas the two helpers above ask the client in the page.
  const tagged = () => [...store.records.values()].filter(({ tags }) => tags.includes('x')).length

  await page.evaluate(addPhotos, john)
  await expect.poll(settled).toBe(5)

  services.fail({ path: '/mr/', status: 503 })
  expect(await page.evaluate(addPhotos, john)).toBe('queued_offline')
  // Five from the first round and five from the outage must be held locally before the reload,
  // which discards whatever the page has only in memory.
  await expect.poll(async () => (await withThumbnails()).length).toBe(10)
  await page.reload()
  // Lifted only after the reload, so the queued photos have to be sent by clients that did not
  // queue them.
  services.clearFaults()
  await expect.poll(settled).toBe(10)
  await expect.poll(tagged).toBe(10)
  // Ten photos, ten uploads: an eleventh would mean that a retry or a second client sent a file
  // again.
  expect(services.log.filter(({ path }) => path === '/storage/records')).toHaveLength(10)
})

it('retries loading the PDF renderer, turns pages after scrolling, zooms and downloads', async () => {
  const { page, button, showRecord, store } = await setUp()
  // This block is never lifted. The second opening can therefore succeed only if the renderer is
  // fetched from an address that the pattern doesn't match.
  await page.route('**/pdfjs/pdf.min.mjs', (route) => route.abort())
  const report = store.records.get(sampleRecordIds.labReport)!
  report.files = [pdfFile([['One'], ['Two'], ['Three']])]
  await showRecord(`${report.id}&vital=Haemoglobin-0`)
  await button('View record').first().click()
  await page.getByText("Couldn't load this document.").waitFor()
  expect(await button('Download').isDisabled()).toBe(true)
  await button('Back').click()
  await button('View record').first().click()

  await page.getByText('1 / 3').waitFor()
  // Within 4 pixels of 104 counts as being at the top, so 107 passes and 108 does not.
  const isAtTop = async (name: string) => Math.abs((await page.getByAltText(name).boundingBox())!.y - 104) < 4
  // The second round shows that the viewer noticed the scroll back: if it still took page 2 as
  // current, "Next page" would lead to page 3.
  for (let round = 0; round < 2; round++) {
    await button('Next page').click()
    await expect.poll(() => isAtTop('Page 2')).toBe(true)
    // Wheel events go to whatever is under the pointer, so it has to be over the document.
    await page.mouse.move(300, 300)
    // The last frames of the smooth scroll can swallow a wheel event, so keep turning the wheel
    await expect.poll(() => page.mouse.wheel(0, -2000).then(() => isAtTop('Page 1'))).toBe(true)
    await page.getByText('1 / 3').waitFor()
  }

  for (const name of ['Zoom in', 'Zoom in', 'Zoom out']) await button(name).click()
  // Two steps in and one out leave one step: 595 × 1.25 = 743.75, and precision 0 accepts a
  // difference below half a pixel.
  expect((await page.getByAltText('Page 1').boundingBox())!.width).toBeCloseTo(595 * 1.25, 0)

  // The wait is set up together with the click, since a download that began earlier would be
  // missed.
  const [download] = await Promise.all([page.waitForEvent('download'), button('Download').click()])
  expect(download.suggestedFilename()).toBe('Lab Report.pdf')
})

it('shows, copies and opens an HTML record without its scripts', async () => {
  const { page, button, showRecord, store } = await setUp()
  // Leaves a mark in local storage if it ever runs. The record carries it in three places: a
  // script element, an error handler on a broken image, and a link.
  const attack = "localStorage.setItem('attacked', 'yes')"
  store.records.get(sampleRecordIds.letter)!.files = [
    htmlFile(
      'Letter',
      `<script>${attack}</script><img src="x" onerror="${attack}"><a href="javascript:${attack}">Bad</a>` +
        '<a href="https://outside.test/">Good</a><table><tr><td colspan="2">Result</td></tr></table>',
    ),
  ]
  await page.context().route('https://outside.test/', (route) => route.fulfill({ body: 'Outside' }))
  await showRecord(sampleRecordIds.letter)
  const frame = page.getByTitle('HTML preview')
  // Without "allow-scripts" the browser runs no script in the frame, and without "allow-popups"
  // the frame can't open windows itself.
  expect(await frame.getAttribute('sandbox')).toBe('allow-same-origin')

  await button('Copy to note').click()
  // The copied markup appears as text. The script, the handler and the script link are gone, while
  // the ordinary link and, below, the column span are kept.
  await page.getByText('<img src="x"><a>Bad</a><a href="https://outside.test/">Good</a>').waitFor()
  await page.getByText('<td colspan="2">').waitFor()
  const opened = () => page.context().waitForEvent('page')
  const [outside] = await Promise.all([opened(), frame.contentFrame().getByText('Good').click()])
  await outside.getByText('Outside').waitFor()
  const [tab] = await Promise.all([opened(), button('Open in new tab').click()])
  await tab.getByText('Result').waitFor()
  // The new tab is examined for the text of the script, and the local storage of the first page
  // for its effect.
  expect(await tab.content()).not.toContain('attacked')
  expect(await page.evaluate(() => localStorage.getItem('attacked'))).toBeNull()
})

it('neither copies nor saves the error page of a link that has expired, and never leaves the page', async () => {
  const { page, button, showRecord, services } = await setUp()
  const link = 'https://files.test/letter'
  const body = { files: [{ asset_url: link, file_type: 'HTML' }] }
  services.fail({ path: `/docs/${sampleRecordIds.letter}`, status: 200, body })
  // The route reads this variable at each request, so assigning to it changes what the same link
  // answers from then on.
  let answer = { status: 200, body: '<p>Letter</p>' }
  // The cross-origin header lets the page read the body, so a refused copy must come from the
  // status and not from a blocked request.
  const headers = { 'access-control-allow-origin': '*', 'content-type': 'text/html' }
  await page.context().route(link, (route) => route.fulfill({ ...answer, headers }))
  await showRecord(sampleRecordIds.letter)
  await page.getByTitle('HTML preview').waitFor()
  const address = page.url()

  answer = { status: 403, body: '<p>Request has expired</p>' }
  const [outside] = await Promise.all([page.context().waitForEvent('page'), button('Download').click()])
  // The link opens in a tab of its own, and the viewer's address must be what it was before.
  await outside.waitForURL(link)
  expect(page.url()).toBe(address)
  await button('Copy to note').click()
  await page.getByText('Failed to copy document text').waitFor()
})
