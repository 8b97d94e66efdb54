import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { ServicesServer } from '@services/server.ts'
import { connectStandIns } from '@/core/stand-ins.testing'
import { sessionOf, useAppStore } from '@/core/store'
import { decodeMarkdown } from '@/features/note'
import { documentSaveQueue, readNoteContent } from '@/features/note/documents'
import { blocksToMarkdown } from '@/features/note/sections'
import {
  configureSDK,
  ensureContextDocument,
  isPartnerAgentSource,
  loadSessionDetails,
  scribeService,
  seedPartnerContext,
} from '@/features/recording/engine'
import { wireFeatures } from './wire-features'

wireFeatures()

const sessionId = 'sc-5a00000000000000000000000002'
/**
 * The expected text is the fixed heading followed by the service's bare answer. The Devanagari
 * word shows that text beyond ASCII survives the upload and the reading back.
 */
const SUMMARY =
  '## Patient information — for reference only, not used in output generation\n\nAllergic to पेनिसिलिन'
let services: ServicesServer

/**
 * Drops all earlier faults first, so calling it also ends a failure that a test has set before.
 */
const answerSummary = (summary: string) => {
  services.clearFaults()
  services.fail({ path: '/summary', status: 200, body: { summary } })
}
/**
 * Refused uploads are left out, so the list holds what was really stored, in order.
 */
const writtenMarkdown = () =>
  services.log
    .filter(({ method, status }) => method === 'PUT' && status === 200)
    .map(({ body }) => decodeMarkdown(body))

/** Saves as the context tab does: the editor's document and its markdown. */
async function typeContext(text: string): Promise<string> {
  // The document must exist before it can be saved; this creates it or returns the one already
  // there.
  const documentId = (await ensureContextDocument(sessionId))!
  const json = { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] }
  await documentSaveQueue({ sessionId, documentId, json, markdown: text })
  return documentId
}

/** What the context tab would open with. */
async function shownContext(): Promise<string> {
  const content = await readNoteContent(sessionId, (await ensureContextDocument(sessionId))!)
  // A document that can not be read counts as blank here.
  if (content.status !== 'ready') return ''
  return content.source === 'json' ? blocksToMarkdown(content.initialJSON.content) : content.initialValue
}

beforeEach(async () => {
  services = await connectStandIns()
  configureSDK()
  await loadSessionDetails(sessionId)
  answerSummary('Allergic to पेनिसिलिन')
})

it('creates the Context document once for concurrent callers', async () => {
  const create = vi.spyOn(scribeService, 'createDocument')
  const [first, second] = await Promise.all([
    ensureContextDocument(sessionId),
    ensureContextDocument(sessionId),
  ])
  // The second caller and a later third one must get the id of the first.
  expect([second, await ensureContextDocument(sessionId)]).toEqual([first, first])
  expect(create).toHaveBeenCalledOnce()
  expect(sessionOf(sessionId)?.context).toMatchObject([{ document_id: first }])
})

// The first test to write a summary loads the editor.
describe("a partner's summary", { timeout: 60_000 }, () => {
  it('becomes the text of a new Context document', async () => {
    expect(await seedPartnerContext(sessionId, 'c')).toBe(true)
    expect([writtenMarkdown(), await shownContext()]).toEqual([[SUMMARY], SUMMARY])
    expect(sessionOf(sessionId)?.ui.context_summary_loading).toBe(false)
  })

  // The 503 is registered before the good answer and applies once, so only the first request to
  // that path fails and a repeat succeeds. `clearFaults` removes the summary set before each test,
  // which would otherwise come first.
  it.each(['/summary', '/documents'])('is written although one request to %s fails', async (path) => {
    services.clearFaults()
    services.fail({ path, status: 503, times: 1 })
    services.fail({ path: '/summary', status: 200, body: { summary: 'Allergic to पेनिसिलिन' } })
    expect(await seedPartnerContext(sessionId, 'c')).toBe(true)
    expect(await shownContext()).toBe(SUMMARY)
  })

  // In the second case the store's entry loses its content and addresses, so the typed text has to
  // be fetched again before the summary can go above it.
  it.each([
    ['that was just typed', {}],
    ['that a reload dropped from the store', { content: null, get_url: null, edit_url: null }],
  ])("goes once above the doctor's text %s", async (_name, inStore) => {
    useAppStore.getState().setSessionV2Document(sessionId, await typeContext('My own notes'), inStore)
    expect(await seedPartnerContext(sessionId, 'c')).toBe(true)
    // Seeding again reports success but must not write: the log stays at two uploads, the typed
    // text and the joined one.
    expect(await seedPartnerContext(sessionId, 'c')).toBe(true)
    const both = `${SUMMARY}\n\nMy own notes`
    expect([writtenMarkdown(), await shownContext()]).toEqual([['My own notes', both], both])
  })

  // The upload of the typed text fails, so the services never hold it; the joined text proves it
  // was kept locally. Calling `answerSummary` lifts the upload fault before seeding.
  it('keeps typed text whose save had failed', async () => {
    services.fail({ method: 'PUT', path: '/documents-storage/', status: 503 })
    await typeContext('Unsaved')
    answerSummary('Allergic to पेनिसिलिन')
    expect(await seedPartnerContext(sessionId, 'c')).toBe(true)
    expect(await shownContext()).toBe(`${SUMMARY}\n\nUnsaved`)
  })

  it.each([
    [
      'the document can not be read',
      () => services.fail({ method: 'GET', path: '/documents/', status: 503 }),
    ],
    ['it is blank', () => answerSummary('  ')],
    [
      'the session gets another patient meanwhile',
      () =>
        queueMicrotask(() =>
          useAppStore.getState().setSessionV2Content(sessionId, { patient_details: null }),
        ),
    ],
  ])('is not written when %s', async (_name, arrange) => {
    // Typing comes before `arrange`, as the faults would hit this save too. The queued microtask
    // runs only after `seedPartnerContext` has started, so the patient changes in the middle of
    // it.
    await typeContext('My own notes')
    arrange()
    expect(await seedPartnerContext(sessionId, 'c')).toBe(false)
    expect(writtenMarkdown()).toEqual(['My own notes'])
  })

  it('comes from one partner only', () => {
    expect([
      isPartnerAgentSource('RodadAruzur'),
      isPartnerAgentSource('other'),
      isPartnerAgentSource(null),
    ]).toEqual([true, false, false])
  })
})
