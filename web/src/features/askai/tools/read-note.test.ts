import { expect, it, onTestFinished, vi } from 'vitest'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { sampleDoctor } from '@services/sample/people.ts'
import { setTransport } from '@/core/request'
import { connectStandIns } from '@/core/stand-ins.testing'
import { useAppStore, type SessionContent } from '@/core/store'
import { discardUnsavedContent, documentSaveQueue } from '@/features/note/documents'
import { configureSDK, ensureContextDocument, loadSessionDetails } from '@/features/recording/engine'
import { getPatientContext, readNote } from '.'
import { patientSummary } from './patient-summary'
import type { ReadNoteInput } from './read-note'
import {
  narrative,
  NOTE,
  openNote,
  replaceWords,
  sample,
  SESSION,
  storedDocument,
  toolCall,
} from './tools.testing'

const read = (input: ReadNoteInput = {}) => readNote(SESSION, input, toolCall())
const changeSession = (patch: Partial<SessionContent>) =>
  useAppStore.getState().setSessionV2Content(SESSION, patch)
/**
 * Without text the content is an empty list, because an empty text node is not valid in the
 * editor's schema.
 */
const paragraph = (text = '') => ({ type: 'paragraph', content: text ? [{ type: 'text', text }] : [] })

it('reads the open note as sections and free text, with its pending suggestions', async () => {
  const note = openNote(
    narrative('a', 'one'),
    paragraph(),
    narrative('', 'two'),
    paragraph('Loose'),
    sample('prescription'),
  )
  const { suggestions } = await note.edit(replaceWords('one', '1'))
  const view = await read()
  // The blank paragraph gives no entry, the narrative with no key is named after its place among
  // the sections, and the loose paragraph becomes free text.
  expect(view.sections.map(({ key }) => key)).toEqual(['a', 'section-1', 'free-text-0', 'prescription'])
  expect(view).toMatchObject({
    document_id: NOTE,
    name: 'Visit',
    mounted: true,
    pending_suggestions: suggestions,
  })
  // The context and the transcript are listed ahead of the open note, as read-only and inactive.
  expect(view.notes.map(({ document_id, access, active }) => [document_id, access, active])).toEqual([
    ['context', 'read', false],
    ['transcript', 'read', false],
    [NOTE, 'write', true],
  ])

  const { sections, version } = await read({ section_keys: ['prescription'] })
  // Asking for one section still returns the version of the whole note, so the two reads can be
  // compared.
  expect(version).toBe(view.version)
  const [{ payload, columns }] = sections as [(typeof sections)[0]]
  // Comparing arrays makes the order of the columns part of the check, not just their names.
  expect(Object.keys((payload.rows as object[])[0]!)).toEqual([
    'drug_name',
    'dosage',
    'frequency',
    'timing',
    'duration',
    'notes',
  ])
  expect(columns?.filter(({ options }) => options).map(({ key }) => key)).toEqual(['timing'])
})

it('tells what the doctor typed below a list or table, in its section', async () => {
  const advice = sample('advice')
  // Both paragraphs go inside the section, below its own content; the blank one must leave no
  // trace in the notice.
  advice.content!.push(paragraph(), paragraph('No aspirin'))
  openNote(advice, narrative('a', 'one'), sample('prescription'))
  expect((await read()).notice).toMatch(
    /^The section "advice" also holds .*: "Additional notes: No aspirin"\.$/,
  )
  // The notice belongs to the section that holds the extra text, so reading another section must
  // not repeat it.
  expect(await read({ section_keys: ['prescription'] })).not.toMatchObject({
    notice: expect.stringContaining('aspirin') as string,
  })
})

it('names the sections of a note that is too long to read at once', async () => {
  // Together the two sections exceed what one read returns, while the 50,000 characters of the
  // second still fit when it is requested alone.
  openNote(narrative('a', 'x'.repeat(100_000)), narrative('b', 'y'.repeat(50_000)))
  const { sections, notice } = await read()
  expect(sections).toEqual([])
  expect(notice).toContain('"a" (a, 101 kB), "b" (b, 51 kB)')
  expect((await read({ section_keys: ['b'] })).sections).toMatchObject([{ key: 'b' }])
  // Keys are case-sensitive: "A" matches nothing, and the notice lists the valid keys instead.
  expect((await read({ section_keys: ['A'] })).notice).toContain('The keys are: "a" (a), "b" (b).')
})

it("changes a version with a section's content, but not with a column's width", async () => {
  const note = openNote(narrative('a', 'one'), sample('prescription'))
  const before = await read()
  const { editor } = note
  // Changes the document through a real transaction, so an equal version afterwards shows that
  // column widths are left out of it.
  editor.view.dispatch(
    editor.state.tr.setNodeAttribute(note.find('medicationTable')[0]!.pos, 'columnWidths', { dosage: 300 }),
  )
  expect((await read()).version).toBe(before.version)
  note.typeBefore('one', 'x')
  const after = await read()
  expect(after.version).not.toBe(before.version)
  // Each section has its own version: typing in the first changes that one and leaves the
  // prescription's as it was.
  expect(after.sections.map(({ version }, index) => version === before.sections[index]!.version)).toEqual([
    false,
    true,
  ])
})

it('reads closed notes and the context as another computer has left them, and the transcript from the store', async () => {
  openNote()
  // The transport answers with a longer text than the "Allergic" stored for the closed note, so
  // the expected result can come from the download alone.
  setTransport({ request: async () => new Response(btoa('Allergic to penicillin')) })
  const get_url = 'https://files.test/a'
  // Before the session is patched there is no finished transcript to read, so the request is
  // rejected as busy.
  await expect(read({ document_id: 'transcript' })).rejects.toMatchObject({ code: 'note_busy' })
  changeSession({
    phase: 'output',
    user_status: 'commit',
    documents: [
      storedDocument('closed', { content: 'Allergic', get_url }),
      storedDocument('busy', { status: 'in-progress' }),
    ],
    context: [storedDocument('context-id', { document_type: 'context', content: '', get_url })],
    transcript: [storedDocument('transcript-id', { content: 'Hello' })],
  })
  const text = (markdown: string) => ({
    mounted: false,
    sections: [{ key: 'free-text-0', payload: { markdown } }],
  })
  // The requested key does not exist in the closed note, yet its text still comes back as one
  // free-text section.
  expect(await read({ document_id: 'closed', section_keys: ['a'] })).toMatchObject({
    ...text('Allergic to penicillin'),
    access: 'write',
  })
  // Requested by its stored id, the context is reported under the fixed id "context" and stays
  // read-only.
  expect(await read({ document_id: 'context-id' })).toMatchObject({
    ...text('Allergic to penicillin'),
    document_id: 'context',
    access: 'read',
  })
  expect(await read({ document_id: 'transcript', include_text: true })).toMatchObject(text('Hello'))
  // Without include_text the transcript comes back with no sections, just a notice that it is
  // already known.
  const { sections, notice } = await read({ document_id: 'transcript' })
  expect(sections).toEqual([])
  expect(notice).toContain('already in your context')
  await expect(read({ document_id: 'busy' })).rejects.toMatchObject({ code: 'note_busy' })
  await expect(read({ document_id: 'records' })).rejects.toMatchObject({ code: 'no_active_document' })
})

it('reads what the doctor typed in a closed note even if it has not been saved', async () => {
  openNote()
  changeSession({ context: [storedDocument('unsaved', { document_type: 'context', content: '' })] })
  // With fetch failing, the typed text cannot reach the server, so finding it shows that unsaved
  // content is read.
  const fetching = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'))
  onTestFinished(() => fetching.mockRestore())
  await documentSaveQueue({ sessionId: SESSION, documentId: 'unsaved', markdown: 'Allergic' })
  // Drops the unsaved text when the test ends, so that it does not leak into later tests.
  onTestFinished(() => discardUnsavedContent('unsaved'))
  expect((await getPatientContext(SESSION)).context_note.markdown).toBe('Allergic')
})

it('gives the age only when it is known', () => {
  openNote()
  for (const age of [46, 0]) {
    changeSession({ patient_details: { oid: 'p1', username: 'Ravi', age, biologicalSex: 'M' } })
    // An age of 0 counts as unknown: spreading 0 adds nothing, so the expected summary has just
    // name and sex, while 46 adds the age.
    expect(patientSummary(SESSION)).toEqual({ name: 'Ravi', sex: 'M', ...(age && { age }) })
  }
})

it('gives the patient as the front desk has just corrected them', async () => {
  const services = await connectStandIns()
  configureSDK()
  useAppStore.setState({ workspaceID: sampleDoctor.workspaceId })
  const { id, patient } = pastSessions[1]!
  await loadSessionDetails(id)
  // Goes straight to the service, past the app, so the store is not told of the change and the
  // read below has to fetch the patient again.
  await fetch(`${services.url}/profiles/v1/patient/${patient.oid}`, {
    method: 'PATCH',
    headers: { auth: 'access' },
    body: JSON.stringify({ gen: 'M' }),
  })
  expect((await getPatientContext(id)).patient).toMatchObject({ name: patient.name, sex: 'M' })
})

it('distinguishes an unreadable context from an empty one, and finds what a nurse has just typed', async () => {
  const services = await connectStandIns()
  configureSDK()
  const sessionId = 'sc-5a00000000000000000000000002'
  const context = async () => (await getPatientContext(sessionId)).context_note
  await loadSessionDetails(sessionId)
  // A context that loaded but holds nothing gives empty markdown and no notice, unlike the failing
  // cases below.
  expect(await context()).toEqual({ document_id: 'context', markdown: '' })
  const { setSessionV2Ui } = useAppStore.getState()
  setSessionV2Ui(sessionId, { context_summary_loading: true })
  expect((await context()).notice).toContain('could not be loaded')
  setSessionV2Ui(sessionId, { context_summary_loading: false })

  const documentId = (await ensureContextDocument(sessionId))!
  await documentSaveQueue({ sessionId, documentId, markdown: 'Allergic' })
  // Empties the context in the store after the save, so the text expected next must be found
  // elsewhere.
  useAppStore.getState().setSessionV2Content(sessionId, { context: [] })
  expect(await context()).toEqual({ document_id: 'context', markdown: 'Allergic' })

  // With no content in the store and the services answering 503, the context is unreadable and
  // must be reported so, not passed off as empty.
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { content: null })
  services.fail({ path: '/', status: 503 })
  expect((await context()).notice).toContain('could not be loaded')
})
