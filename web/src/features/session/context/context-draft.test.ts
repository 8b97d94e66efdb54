import type { JSONContent } from '@tiptap/core'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { ServicesServer } from '@services/server.ts'
import { connectStandIns } from '@/core/stand-ins.testing'
import { sessionOf, useAppStore } from '@/core/store'
import { decodeMarkdown, startAgentRun } from '@/features/note'
import { saveDocumentJson } from '@/features/note/documents'
import { configureSDK, findContextDocument, loadSessionDetails } from '@/features/recording/engine'
import { later } from '@/features/recording/engine/sdk.testing'
import { ContextDraft } from './context-draft'

const sessionId = 'sc-5a00000000000000000000000002'
let services: ServicesServer

const paragraph = (text: string): JSONContent => ({ type: 'paragraph', content: [{ type: 'text', text }] })
const status = () => sessionOf(sessionId)?.ui.save_status_by_doc['context']
/**
 * Refused and still pending PUTs are left out, so `writes().at(-1)` is the last text that the
 * service accepted.
 */
const writes = () =>
  services.log
    .filter(({ method, status }) => method === 'PUT' && status === 200)
    .map(({ body }) => decodeMarkdown(body))

/** Opens the tab with an editor that holds paragraphs. */
async function openTab() {
  // Undefined until `open` resolves and again after `leave`. `read` then returns undefined, which
  // is how the draft learns that the editor is gone.
  let blocks: JSONContent[] | undefined
  const text = () => blocks?.map((block) => block.content?.[0]?.text).join('\n\n')
  const draft = new ContextDraft(sessionId)
  const opened = await draft.open({
    read: () => blocks && { blocks, markdown: text()! },
    prepend: (stored) => (blocks &&= [...stored, ...blocks]),
  })
  blocks = opened.blocks
  return {
    draft,
    text,
    hasFailed: opened.hasFailed,
    // Builds a new array, because a running save still holds the one it has read. The draft is
    // told afterwards, once the editor has the new text.
    type(more: string) {
      blocks = [...blocks!, paragraph(more)]
      draft.handleContextChange()
    },
    // `save` reads the editor before it returns, so the blocks may be dropped right after the
    // call. Dropped before it, typed text would not be saved.
    leave() {
      const saved = draft.save()
      blocks = undefined
      return saved
    },
  }
}

beforeEach(async () => {
  services = await connectStandIns()
  configureSDK()
  await loadSessionDetails(sessionId)
  const first = await openTab()
  first.type('Diabetic')
  await first.leave()
})

it('writes nothing when the tab is left unchanged', async () => {
  const tab = await openTab()
  expect([tab.text(), await tab.leave(), writes()]).toEqual(['Diabetic', true, ['Diabetic']])
})

// The text may arrive through `prepend` after the tab has opened, hence the wait.
it('shows what another computer has written since the session was opened here', async () => {
  useAppStore.getState().setSessionV2Content(sessionId, { context: [] })
  const tab = await openTab()
  await vi.waitFor(() => expect(tab.text()).toBe('Diabetic'))
})

// The failed read leaves `stored` undefined, so the save sends no PUT and puts the text into
// `additions`.
it('keeps typed text while the stored text cannot be read, and then appends it', async () => {
  services.fail({ method: 'GET', path: '/documents/', status: 503 })
  const failed = await openTab()
  failed.type('Fasting today')
  expect([failed.hasFailed, await failed.leave(), status(), writes()]).toEqual([
    true,
    false,
    'error',
    ['Diabetic'],
  ])

  // Reads still fail here, so the text can come from `additions` alone.
  const again = await openTab()
  expect(again.text()).toBe('Fasting today')
  services.clearFaults()
  // Both saves read the editor before "Diabetic" is known. Each therefore appends its own text to
  // the stored one, and the second must not repeat "Fasting today".
  const first = again.draft.save()
  again.type('Came alone')
  await Promise.all([first, again.draft.save()])
  expect([again.text(), writes().at(-1)]).toEqual(Array(2).fill('Diabetic\n\nFasting today\n\nCame alone'))
  await again.leave()
  expect((await openTab()).text()).toBe('Diabetic\n\nFasting today\n\nCame alone')
})

it('stays "typing" when text is typed during a save', async () => {
  const stored = later<void>()
  services.fail({ method: 'PUT', path: '/documents-storage/', heldUntil: stored.promise, times: 1 })
  const tab = await openTab()
  tab.type('One')
  const saved = tab.draft.save()
  // Status 0 marks the PUT as sent but unanswered, so "Two" is typed in the middle of the save.
  // The revision has then moved on, and the finished save leaves the status alone.
  await vi.waitFor(() => expect(services.log.findLast(({ method }) => method === 'PUT')?.status).toBe(0))
  tab.type('Two')
  stored.settle()
  expect([await saved, status()]).toEqual([true, 'typing'])
  expect([await tab.leave(), status(), writes().at(-1)]).toEqual([true, 'synced', 'Diabetic\n\nOne\n\nTwo'])
})

// Nothing here calls `save`, so the write has to come from the autosave timer.
it('saves while the doctor stays in the tab', async () => {
  const tab = await openTab()
  tab.type('Pregnant')
  await vi.waitFor(() => expect(status()).toBe('synced'), 9000)
  expect(writes().at(-1)).toBe('Diabetic\n\nPregnant')
})

it('saves what was just typed before the notes are written', async () => {
  const tab = await openTab()
  tab.type('Pregnant')
  startAgentRun({ sessionId, templateId: 't1', streamKey: 'notes' })
  // Once the run is the latest request, the context must already be in the log, so the next check
  // does not wait.
  await vi.waitFor(() => expect(services.log.at(-1)?.path).toContain('/agent/runs/'))
  expect(writes().at(-1)).toBe('Diabetic\n\nPregnant')
})

// In the first case typing after the pause fetches the other text; in the second the late autosave
// does so before it saves.
it.each([
  ['while the tab was open', false],
  ['while this one slept with unsaved text', true],
])('keeps what another computer has written %s', async (_when, isTypedBefore) => {
  const tab = await openTab()
  if (isTypedBefore) tab.type('Fasting')
  const content = [paragraph('Diabetic'), paragraph('Allergic to penicillin')]
  await saveDocumentJson(sessionId, findContextDocument(sessionId)!.document_id, { type: 'doc', content })
  // Moves the clock 60 s ahead, past the 20 s pause, while real timers go on. "Diabetic" is known
  // to the draft, so "Allergic to penicillin" alone is put in front.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  onTestFinished(() => clock.mockRestore())
  if (!isTypedBefore) tab.type('Fasting')
  await vi.waitFor(() => expect(tab.text()).toBe('Allergic to penicillin\n\nDiabetic\n\nFasting'), 9000)
  await tab.leave()
  expect(writes().at(-1)).toBe('Allergic to penicillin\n\nDiabetic\n\nFasting')
})

// Here the read worked and the write failed, so the save queue keeps the text, not `additions`.
it('reopens with the text of a save that failed', async () => {
  services.fail({ method: 'PUT', path: '/documents-storage/', status: 503 })
  const tab = await openTab()
  tab.type('Unsaved')
  expect(await tab.leave()).toBe(false)
  services.clearFaults()
  await (await openTab()).leave()
  expect([status(), writes().at(-1)]).toEqual(['synced', 'Diabetic\n\nUnsaved'])
})

it('sends what was typed before the tab was left as soon as the network returns', async () => {
  services.fail({ method: 'GET', path: '/documents/', status: 503 })
  const tab = await openTab()
  tab.type('Fasting today')
  expect(await tab.leave()).toBe(false)
  services.clearFaults()
  // The tab is gone by now, so the retry takes the text from `additions`.
  window.dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect([status(), writes().at(-1)]).toEqual(['synced', 'Diabetic\n\nFasting today']))
})
