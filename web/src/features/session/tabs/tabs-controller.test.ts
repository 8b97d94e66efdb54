/*
 * Exercises the tabs controller against the real app store, with the service's requests replaced
 * by mocks where a test needs them. Most tests put a session into the store, open a controller on
 * it, change the session or call a handler, and compare the active tab, the labels or the mounted
 * notes. Opening a second controller after unmounting the first stands for leaving a session and
 * coming back. Requests that must stay open for a while use a promise that the test settles
 * itself.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { watchToasts } from '@/core/stand-ins.testing'
import { sessionOf, useAppStore, type SessionConfig } from '@/core/store'
import { setStreamContent } from '@/features/note'
import { scribeService } from '@/features/recording/engine'
import { later } from '@/features/recording/engine/sdk.testing'
import { note, resetStore, setSession } from '../session.testing'
import { createTabsController } from './tabs-controller'

/**
 * Mounts a controller as a workspace would. `follow` has to run, as without it the controller
 * neither reacts to the session nor writes its active tab to the app store. Its cleanup also runs
 * if the test fails halfway.
 */
function openTabs() {
  const controller = createTabsController('s1')
  const unmount = controller.follow()
  onTestFinished(unmount)
  const state = controller.store.getState
  return {
    ...controller,
    unmount,
    state,
    // The controller's own tab beside the one in the app store; comparing both shows that they
    // stay in step.
    active: () => [state().activeTab, sessionOf('s1')?.ui.selected_tab],
    // Drops the three fixed tabs in front, leaving notes, stream tabs and placeholders.
    labels: () =>
      state()
        .tabs.slice(3)
        .map(({ label }) => label),
  }
}

const generated = (id: string, status: string) => note(id, { document_type: 'custom', status })
/**
 * The name is empty, so a label has to come from another source, such as the doctor's selected
 * templates.
 */
const session_config = { output_format_template: [{ id: 'soap', name: '' }] } as SessionConfig

beforeEach(resetStore)
afterEach(() => void vi.restoreAllMocks())

it('opens a stored session on its last note, even if its record loads later', () => {
  const tabs = openTabs()
  setSession({ phase: 'idle' })
  expect(tabs.active()).toEqual(['transcript', 'transcript'])
  // The first notes to arrive move the tab off the transcript.
  setSession({ phase: 'output', documents: [note('a'), note('b')] })
  expect(tabs.active()).toEqual(['b', 'b'])

  tabs.setActiveTab('transcript')
  // Notes have been seen by now, so a further one no longer changes the tab.
  setSession({ documents: [note('a'), note('b'), note('c')] })
  expect(tabs.active()).toEqual(['transcript', 'transcript'])
})

it('opens the copied note again, not the generated one of the same name', () => {
  const copy = note('copy', { document_name: 'SOAP' })
  const newNote = note('generated', { document_name: 'SOAP', document_type: 'custom' })
  const documents = [note('other'), copy, newNote]
  setSession({ documents })
  const tabs = openTabs()
  // Nothing was opened or published yet, so among notes of the same name the generated one wins.
  expect(tabs.active()[0]).toBe('generated')
  tabs.setActiveTab('copy')
  // A tab that isn't a note leaves the last opened note on record, so “copy” is still remembered
  // on return.
  tabs.setActiveTab('records')
  tabs.unmount()
  expect(openTabs().active()[0]).toBe('copy')

  // Clears the remembered note too, so only the publish status is left to favour the copy.
  resetStore()
  const afterRestart = openTabs()
  setSession({ documents: documents.with(1, { ...copy, publish: { emr_webhook: { status: 'success' } } }) })
  expect(afterRestart.active()[0]).toBe('copy')
})

it('opens the new notes after a recording, not a note that was copied during it', () => {
  const copy = note('copy', { document_name: 'SOAP' })
  setSession({ phase: 'recording', documents: [copy] })
  // Leaving during a recording stores no last note; otherwise the copy would win on return.
  openTabs().unmount()
  const newNote = note('new', { document_name: 'SOAP', document_type: 'custom' })
  setSession({ phase: 'output', documents: [newNote, copy] })
  expect(openTabs().active()[0]).toBe('new')
})

it('keeps each tab in its place when the session is read again', () => {
  setSession({ documents: [note('a'), note('b')] })
  const tabs = openTabs()
  // Known tabs keep their relative order and fill the slots of known notes: c is new and stays
  // first, while the slots of b and a receive a and b.
  setSession({ documents: [note('c'), note('b'), note('a')] })
  const ids = tabs.state().tabs.map(({ id }) => id)
  expect(ids.slice(3)).toEqual(['c', 'a', 'b'])
})

it('follows a tab that is selected through the store, and keeps visited notes mounted', () => {
  setSession({ documents: [note('a'), note('b'), note('c')] })
  const tabs = openTabs()
  useAppStore.getState().setSessionV2Ui('s1', { selected_tab: 'a' })
  // c was active at the start and a is now; b was never opened, so it isn't mounted.
  expect(tabs.state()).toMatchObject({ activeTab: 'a', mountedDocIds: ['c', 'a'] })
})

// Order of preference among generated notes: finished, then running. If all of them failed, the
// session's first note opens; if there are none, a stream tab for the template is added and
// opened.
it.each([
  [[note('own'), generated('running', 'in-progress'), generated('done', 'success')], 'done'],
  [[note('own'), generated('failed', 'failure'), generated('running', 'in-progress')], 'running'],
  [[note('own'), generated('failed', 'failure')], 'own'],
  [[note('own')], 'stream:soap:auto-s1'],
])('selects a tab when processing ends (%#)', (documents, expected) => {
  useAppStore.getState().setUserSelectedTemplatesList([{ id: 'soap', name: 'SOAP' }])
  // The controller must see the processing phase first, because the choice is made on the change
  // from processing to output.
  setSession({ phase: 'processing', session_config })
  const tabs = openTabs()
  expect(tabs.state().tabs.at(-1)).toEqual({ id: 'pending-processing-soap', label: 'SOAP', loading: true })
  setSession({ phase: 'output', documents })
  expect(tabs.active()).toEqual([expected, expected])
  expect(tabs.state().tabs.some(({ loading }) => loading)).toBe(false)
})

it('leaves the tab open that has the caret in a field, and only adds the finished note', () => {
  document.body.innerHTML = `<main><div role="tabpanel"><textarea></textarea></div></main>
    <aside><div role="tabpanel"><input></div></aside>`
  onTestFinished(() => void (document.body.innerHTML = ''))
  // Document order: the textarea inside `main` comes first, then the input in the aside.
  const [cell, elsewhere] = document.querySelectorAll<HTMLElement>('textarea, input')
  setSession({ phase: 'processing', session_config })
  const tabs = openTabs()
  tabs.setActiveTab('context')
  cell!.focus()
  setSession({ phase: 'output', documents: [generated('done', 'success')] })
  expect([tabs.active(), tabs.labels()]).toEqual([['context', 'context'], ['done']])
  // The finished note is mounted in the background although its tab wasn't opened.
  expect(tabs.state().mountedDocIds).toEqual(['done'])

  // Moving the caret doesn't switch tabs by itself; it only lets the next automatic change do so.
  elsewhere!.focus()
  expect(tabs.active()).toEqual(['context', 'context'])
  tabs.streamAgUiRun({ id: 'soap', name: 'SOAP' })
  expect(tabs.active()[0]).toMatch('stream:soap')
})

it('hands a finished stream over to its note, under the name that it was given meanwhile', async () => {
  vi.spyOn(scribeService, 'updateDocument').mockResolvedValue({ ok: true, status_code: 200 })
  setSession({ phase: 'output' })
  const tabs = openTabs()
  const streamId = tabs.streamAgUiRun({ id: 'soap', name: 'SOAP' })
  tabs.handleStreamDocumentId(streamId, 'n1')
  // The note isn't in the store yet, so the new name is kept on the stream tab and reaches the
  // note from there.
  await tabs.handleRenameTab(streamId, 'For the referral')
  // A failed run only marks the tab, which stays open and can still finish later.
  tabs.handleStreamFinished(streamId, false)
  expect(tabs.active()).toEqual([streamId, streamId])

  setStreamContent(streamId, undefined, 'Rest')
  // Success adds the missing note with the streamed text; that store change then replaces the
  // stream tab with the note's own.
  tabs.handleStreamFinished(streamId, true)
  expect(tabs.active()).toEqual(['n1', 'n1'])
  expect(tabs.labels()).toEqual(['For the referral'])
  expect(sessionOf('s1')?.documents).toMatchObject([
    { template_id: 'soap', status: 'success', content: 'Rest' },
  ])
})

// A 500 brings the tab back with a message, while a 404 counts as deleted and stays silent.
it.each([
  [500, ['a', 'running', 'b'], ['“b” could not be deleted. Please try again.']],
  // It was deleted before
  [404, ['a', 'running'], []],
])(
  'removes a note once, and moves to the last finished one; answered %i, it leaves %j',
  async (status_code, left, messages) => {
    const toasts = watchToasts()
    const response = later<{ ok: boolean; status_code: number }>()
    const request = vi.spyOn(scribeService, 'deleteDocument').mockReturnValue(response.promise)
    setSession({ documents: [note('a'), generated('running', 'in-progress'), note('b')] })
    const tabs = openTabs()
    // The second call finds the first still in flight and sends no request.
    const removals = [tabs.handleDeleteTab('b'), tabs.handleDeleteTab('b')]
    // Checked before the response: the tab goes at once, and “running” is passed over because it
    // isn't finished.
    expect([tabs.state().activeTab, tabs.labels()]).toEqual(['a', ['a', 'running']])
    response.settle({ ok: false, status_code })
    await Promise.all(removals)
    expect(request).toHaveBeenCalledOnce()
    expect(tabs.labels()).toEqual(left)
    expect(toasts).toEqual(messages)
  },
)

it('leaves nothing unsaved behind when a note is removed in the middle of typing', async () => {
  vi.spyOn(scribeService, 'deleteDocument').mockResolvedValue({ ok: true, status_code: 200 })
  setSession({ documents: [note('a')] })
  useAppStore.getState().setDocSaveStatus('s1', 'a', 'typing')
  await openTabs().handleDeleteTab('a')
  // The entry outlives the note, so it has to end as idle or the session would keep counting
  // unsaved text.
  expect(sessionOf('s1')?.ui.save_status_by_doc).toEqual({ a: 'idle' })
})

it('keeps a blank note that is created after its workspace has unmounted, without switching tabs', async () => {
  const response = later<Awaited<ReturnType<typeof scribeService.createDocument>>>()
  vi.spyOn(scribeService, 'createDocument').mockReturnValue(response.promise)
  setSession({ documents: [note('a')] })
  const first = openTabs()
  const added = first.handleAddNote()
  // The placeholder is there before the service answers; its number is the count of existing notes
  // plus one.
  expect(first.labels()).toEqual(['a', 'Note 2'])
  first.unmount()
  const second = openTabs()
  // The first controller adds the note to the shared store, where the second picks it up. Its own
  // switch to the new tab stays private, as it no longer follows the session.
  response.settle({ ok: true, status_code: 200, data: { document_id: 'n2' } })
  expect(await added).toBe('n2')
  expect([second.labels(), second.active()]).toEqual([
    ['a', 'Note 2'],
    ['a', 'a'],
  ])
})
