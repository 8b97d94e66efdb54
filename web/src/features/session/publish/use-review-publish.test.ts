/*
 * Runs the review-and-publish hook against the real session store, with the publish and document
 * modules mocked. The `publish` helper gives the hook a fake note view, opens the review,
 * publishes it and returns the note's save status. The fake save and the fake publish both write
 * into the shared `steps`, so a test can check their order. `meanwhile`, or a mock set up before
 * the helper runs, changes the session in the middle of a publish. Tests that need no publish
 * render the hook themselves with an empty view map.
 */
import type { JSONContent } from '@tiptap/core'
import { act, renderHook } from '@testing-library/react'
import { beforeEach, expect, it, vi } from 'vitest'
import { changeSession, sessionOf, useAppStore, type DocumentSaveStatus } from '@/core/store'
import type { NoteViewHandle } from '@/features/editor'
import { awaitDocumentSaves, hasFailedSave } from '@/features/note/documents'
import { fetchVaultUploadForm, publishNote } from '@/features/note/publish'
import { scribeService } from '@/features/recording/engine'
import { withPatientRemoval } from '../patient-lock'
import { note, resetStore, setSession } from '../session.testing'
import { useReviewPublish } from './use-review-publish'

// Without a factory, the functions of this module become mocks that return undefined until a test
// gives them an implementation.
vi.mock('@/features/note/publish')
// `knownVersions` is a real, empty map because the hook calls `get` on it. Both lookups give
// undefined here, so a change since the review is found from the view's JSON.
vi.mock('@/features/note/documents', () => ({
  awaitDocumentSaves: vi.fn(),
  hasFailedSave: vi.fn(),
  knownVersions: new Map(),
  refreshIfChangedElsewhere: vi.fn(),
}))

/**
 * What the fake editor holds. `json` reads it at call time, so changing it after the review opened
 * makes the note differ from the review's copy.
 */
let text: string
let steps: string[]

const json = (): JSONContent => ({
  type: 'doc',
  content: [{ type: 'sectionBlock', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] }],
})
const setStatus = (status: DocumentSaveStatus) => useAppStore.getState().setDocSaveStatus('s1', 'n1', status)

/** Reviews and publishes the note; `meanwhile` runs while the requests are in flight. */
async function publish(meanwhile = () => {}) {
  const save = async () => {
    // Gives way once before the step is recorded. A publish that did not await the save would then
    // get into `steps` first.
    await Promise.resolve()
    steps.push('saved')
    setStatus('synced')
    return true
  }
  const view = { getJson: json, save } as NoteViewHandle
  vi.mocked(publishNote).mockImplementation(async () => {
    steps.push('published')
    meanwhile()
    return { ok: true }
  })
  const { result } = renderHook(() =>
    useReviewPublish('s1', { notes: new Map([['n1', view]]), context: { current: null } }),
  )
  act(() => result.current.openReviewPublish({ tabId: 'n1', documentId: 'n1', noteType: 'Note' }))
  // Null stands for no printed note, so no PDF is built and the check for another patient is
  // skipped.
  await act(() => result.current.publishActiveNote(result.current.review!, null, 'prescription'))
  return sessionOf('s1')?.ui.save_status_by_doc['n1']
}

beforeEach(() => {
  // Drops implementations as well as calls. Otherwise `hasFailedSave` would still answer true
  // after the test that sets it.
  vi.resetAllMocks()
  vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: false, status_code: 503 })
  resetStore()
  setSession({ documents: [note('n1')] })
  text = 'Reviewed'
  steps = []
})

it('saves unsaved typing before it publishes', async () => {
  setStatus('typing')
  // The status goes from 'typing' to 'synced' in the fake save, and to 'idle' once the publish
  // succeeded with nothing unsaved.
  expect([await publish(), steps]).toEqual(['idle', ['saved', 'published']])
})

it("finishes before the session's patient is removed", async () => {
  let removal: Promise<unknown> | undefined
  vi.mocked(awaitDocumentSaves).mockImplementation(async () => {
    await Promise.resolve()
    // The removal is requested while the publish is still waiting for saves, so it has to queue
    // behind the patient lock.
    removal = withPatientRemoval('s1', async () => steps.push('removed'))
    // A timer turn gives the removal time to run if the lock did not hold it, and 'removed' would
    // then come before 'published'.
    await new Promise((resolve) => setTimeout(resolve))
  })
  await publish()
  await removal
  expect(steps).toEqual(['saved', 'published', 'removed'])
})

it.each([false, true])(
  'prefetches no upload form while the patient is changing: %s',
  async (is_patient_changing) => {
    // The hook prefetches a form only for a note that has a document type from an earlier publish,
    // so the note needs one for the flag to matter.
    setSession({ documents: [{ ...note('n1'), publish_document_type: 'prescription' }] })
    changeSession('s1', ({ ui }) => ({ ui: { ...ui, is_patient_changing } }))
    await publish()
    expect(fetchVaultUploadForm).toHaveBeenCalledTimes(is_patient_changing ? 0 : 1)
  },
)

it.each([
  ['closes when the patient could not be linked', null],
  ['stays open when the patient is linked', { oid: 'p1', username: 'Meera', age: 31, biologicalSex: 'F' }],
])('%s', async (_name, patient_details) => {
  // Moves both flags together, since the hook starts waiting because of `patient_being_linked` and
  // stops when `is_patient_changing` is false. `patient_details` is in place from the first call,
  // so the outcome is known when the wait ends.
  const setLinking = (is_patient_changing: boolean) =>
    changeSession('s1', ({ ui }) => {
      const patient_being_linked = is_patient_changing
        ? { oid: '', username: '', age: 0, biologicalSex: '' }
        : null
      return { patient_details, ui: { ...ui, is_patient_changing, patient_being_linked } }
    })
  setLinking(true)
  const views = { notes: new Map(), context: { current: null } }
  const { result } = renderHook(() => useReviewPublish('s1', views))
  act(() => result.current.openReviewPublish({ tabId: 'n1', documentId: 'n1', noteType: 'Note' }))
  expect(result.current.review).not.toBeNull()
  // The async form of `act` also lets the hook's code after its awaited store condition run before
  // the review is read.
  await act(async () => setLinking(false))
  expect(result.current.review === null).toBe(patient_details === null)
})

it('returns to the reviewed note when another one has opened behind the review', () => {
  // Both notes must be in the session, because the return to a tab is skipped when its note is not
  // found.
  setSession({ documents: [note('n1'), note('n2')] })
  const views = { notes: new Map(), context: { current: null } }
  const { result } = renderHook(() => useReviewPublish('s1', views))
  act(() => result.current.openReviewPublish({ tabId: 'n1', documentId: 'n1', noteType: 'Note' }))
  act(() => useAppStore.getState().setSessionV2Ui('s1', { selected_tab: 'n2' }))
  act(() => result.current.closeReview())
  expect(sessionOf('s1')?.ui.selected_tab).toBe('n1')
})

it('keeps the page from unloading until it has finished', async () => {
  // `dispatchEvent` returns false when a listener cancelled the event, which is how a page objects
  // to being unloaded.
  const mayUnload = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const answers: boolean[] = []
  await publish(() => answers.push(mayUnload()))
  // False was recorded inside the publish, and true comes after it, when the page is free again.
  expect([...answers, mayUnload()]).toEqual([false, true])
})

it('does not hide typing that began during the publish', async () => {
  // The status changes after the save and before the publish returns. Resetting it to 'idle' would
  // make the new typing look saved.
  expect(await publish(() => setStatus('typing'))).toBe('typing')
})

it.each([
  ['whose save failed', () => vi.mocked(hasFailedSave).mockReturnValue(true)],
  [
    'that has changed since the review',
    () => vi.mocked(awaitDocumentSaves).mockImplementation(async () => void (text = 'New')),
  ],
])('does not publish a note %s', async (_, prepare) => {
  // The second case changes `text` inside the awaited mock, so the review has already copied
  // 'Reviewed' when the editor turns to 'New'.
  prepare()
  await publish()
  // The view is saved before either check, so 'saved' is expected even though the publish is
  // refused.
  expect(steps).toEqual(['saved'])
})
