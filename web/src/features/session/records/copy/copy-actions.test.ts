import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { dayMonthYear, localDayLabel, localDayText } from '@common/local-day.ts'
import type { ServicesServer } from '@services/server.ts'
import { connectStandIns, watchToasts } from '@/core/stand-ins.testing'
import { markSessionOnScreen, sessionOf, useAppStore } from '@/core/store'
import { toast } from '@/core/ui'
import { sectionOf } from '@/features/editor/blocks/blocks.testing'
import { decodeMarkdown } from '@/features/note'
import { addDays, formatShortDate, labResultTableConfig, withoutMeasuredDay } from '@/features/note/blocks'
import {
  createNoteDocument,
  documentSaveQueue,
  readNoteContent,
  saveDocumentJson,
  sessionDocumentOf,
} from '@/features/note/documents'
import {
  blocksToMarkdown,
  newPrescribedMedicationsSection,
  type LabResultInput,
} from '@/features/note/sections'
import { configureSDK, findContextDocument, loadSessionDetails } from '@/features/recording/engine'
import type { PrescriptionSection } from '@/features/records/view'
import { ContextDraft } from '../../context/context-draft'
import { forAnotherSession, forAnyPatient } from '../../for-another-session'
import { withPatientRemoval } from '../../patient-lock'
import { textCopy, type Copy } from '../merge/merge-copy'
import { addToContext, copyToNewNote, copyToNote } from './copy-actions'
import { createCopyFlow } from './copy-flow'

const sessionId = 'sc-5a00000000000000000000000002'
const FAILED = 'Meera Sample: Could not copy to note. Please try again.'
let services: ServicesServer
let toasts: unknown[]
let documentId: string

/**
 * Copies one reading with an empty unit. Further readings join the same copy, which lets a test
 * mix outcomes.
 */
const haemoglobin = (value: string, ...others: LabResultInput[]): Copy => ({
  kind: 'readings',
  readings: [{ name: 'Haemoglobin', value, unit: '', nalvoId: 'lab-haemoglobin' }, ...others],
})
/**
 * Saves as JSON and markdown through the save queue. A test can await the returned promise, or
 * leave it running to overlap with a copy.
 */
const type = (text: string) => {
  const json = { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] }
  return documentSaveQueue({ sessionId, documentId, json, markdown: text })
}
/**
 * Markdown that the service accepted, in order. Failed writes are left out, so a retry does not
 * show up twice.
 */
const markdownWrites = () =>
  services.log
    .filter(({ method, status }) => method === 'PUT' && status === 200)
    .map(({ body }) => decodeMarkdown(body))
/**
 * Turns the stored JSON into markdown, so it can be compared with `markdownWrites`. If the note
 * can't be read, the status is returned and shows up in the failed comparison.
 */
async function storedText(id = documentId): Promise<string> {
  const content = await readNoteContent(sessionId, id)
  return 'initialJSON' in content ? blocksToMarkdown(content.initialJSON.content) : content.status
}

beforeEach(async () => {
  services = await connectStandIns()
  toasts = watchToasts()
  configureSDK()
  await loadSessionDetails(sessionId)
  documentId = (await createNoteDocument(sessionId, 'Mine'))!.document_id
  await type('Typed')
})

it('adds to the JSON and the markdown after a running save, unpublishes the note and opens it', async () => {
  // Marks the note as published first, since otherwise there would be nothing to unpublish.
  useAppStore
    .getState()
    .setSessionV2Document(sessionId, documentId, { publish: { emr_webhook: { status: 'success' } } })
  // Not awaited, so the copy starts while this save is running and must build on 'Typed more', not
  // on 'Typed'.
  void type('Typed more')
  expect(await copyToNote(sessionId, documentId, textCopy('<p>Letter</p>'), 'top')).toBe(true)
  expect([markdownWrites().at(-1), await storedText()]).toEqual(Array(2).fill('Letter\n\nTyped more'))
  expect(sessionOf(sessionId)?.ui).toMatchObject({
    selected_tab: documentId,
    pending_reload_doc_id: documentId,
  })
  // Polled, as this status may change after the copy has resolved.
  await expect
    .poll(() => sessionDocumentOf(sessionOf(sessionId), documentId)?.publish.emr_webhook?.status)
    .toBe('unpublished')
})

it('adds to the text that another computer has saved since, in both formats', async () => {
  const json = {
    type: 'doc',
    content: [{ type: 'paragraph', content: [{ type: 'text', text: 'Allergic' }] }],
  }
  // Passes JSON without any markdown, unlike `type`. The expected 'Allergic' at the start of both
  // formats shows that the copy builds on the stored JSON and not on the 'Typed' that this
  // computer saved.
  await saveDocumentJson(sessionId, documentId, json)
  expect(await copyToNote(sessionId, documentId, textCopy('Letter'))).toBe(true)
  expect([markdownWrites().at(-1), await storedText()]).toEqual(Array(2).fill('Allergic\n\nLetter'))
})

it('distinguishes new, repeated and conflicting readings', async () => {
  // The first 13 is new, the second is a repeat and 9 conflicts with it. All three resolve to
  // true, though they differ in their messages.
  for (const value of ['13', '13', '9'])
    expect(await copyToNote(sessionId, documentId, haemoglobin(value))).toBe(true)
  // Has the same id as the other reading under another name and unit, so it is matched by id.
  // Together with a 9 it makes a mixed copy, which gets the fourth message.
  const another = { name: 'Plasma Hb', value: '1.4', unit: 'mg/dL', nalvoId: 'lab-haemoglobin' }
  expect(await copyToNote(sessionId, documentId, haemoglobin('9', another))).toBe(true)
  expect(toasts).toEqual([
    'Copied to note',
    'Already in this note',
    'Already in this note with a different reading. Review the conflict',
    'Meera Sample: Copied to note, except for entries that it has with other details',
  ])
  // Index 0 is the 'Typed' of the setup, so index 1 is the first copy.
  expect(markdownWrites()[1]).toBe('Typed\n\n**Haemoglobin**: 13')
})

it('says what it has not copied until another session is on screen', async () => {
  const [show, dismiss] = [vi.spyOn(toast, 'show'), vi.spyOn(toast, 'dismiss')]
  const medicines = (dosage: string) =>
    sectionOf('MEDICATION_TABLE', { rows: [{ drug_name: 'Insulin', dosage }] })
  const copy = (dosage: string) =>
    copyToNote(sessionId, documentId, { kind: 'sections', sectionBlocks: [medicines(dosage)] })
  const leave = markSessionOnScreen(sessionId)
  // The first copy puts Insulin into the note. The second has the same drug with another dosage,
  // so it is left out and named in the message.
  await copy('14 units')
  await copy('10 units')
  expect(show.mock.lastCall![2]).toMatchObject({
    description: 'Not copied: Insulin (10 units)',
    untilDismissed: true,
  })
  leave()
  // Puts another session on screen, and undoes that when the test ends so later tests don't
  // inherit it.
  onTestFinished(markSessionOnScreen('next'))
  // An empty update changes nothing but still notifies the store's subscribers.
  useAppStore.setState({})
  expect(dismiss).toHaveBeenCalledWith(show.mock.lastCall![2]!.id)
})

it('writes nothing when the note cannot be read', async () => {
  services.fail({ method: 'GET', path: '/documents/', status: 503 })
  expect(await copyToNote(sessionId, documentId, textCopy('Letter'))).toBe(false)
  // The one write is the setup's, so the failed read stopped the copy before it wrote.
  expect([toasts, markdownWrites()]).toEqual([[FAILED], ['Typed']])
})

it('waits for text whose save has failed, and loses none of it', async () => {
  services.fail({ method: 'PUT', path: '/', status: 503 })
  // The service refuses this save, so the text exists on this computer alone.
  await type('Unsaved')
  // Copying now would build on the stored 'Typed' and lose 'Unsaved', so it has to fail until the
  // save gets through.
  expect(await copyToNote(sessionId, documentId, textCopy('Letter'))).toBe(false)
  services.clearFaults()
  expect(await copyToNote(sessionId, documentId, textCopy('Letter'))).toBe(true)
  expect([markdownWrites().at(-1), await storedText()]).toEqual(Array(2).fill('Unsaved\n\nLetter'))
})

it.each([
  ['markdown', { method: 'PUT', path: '/' }],
  ['editor document', { method: 'POST', path: '/documents' }],
])('adds a copy once to each format when the first write of the %s fails', async (_form, request) => {
  // One format may have been stored before the other one failed. The retry must complete the pair
  // without adding the reading twice.
  services.fail({ ...request, status: 400 })
  expect(await copyToNote(sessionId, documentId, haemoglobin('13'))).toBe(false)
  services.clearFaults()
  expect(await copyToNote(sessionId, documentId, haemoglobin('13'))).toBe(true)
  // The second message is 'Copied to note' and not 'Already in this note', so a half-finished copy
  // does not count as a repeat.
  expect(toasts).toEqual([FAILED, 'Copied to note'])
  expect(markdownWrites().at(-1)).toBe('Typed\n\n**Haemoglobin**: 13')
})

it('shows an error when the new note cannot be created', async () => {
  services.fail({ method: 'POST', path: '/documents', status: 400 })
  expect([await copyToNewNote(sessionId, textCopy('Letter')), toasts]).toEqual([false, [FAILED]])
})

it('leaves no empty note when the copy into a new one fails', async () => {
  const names = () => sessionOf(sessionId)?.documents.map(({ document_name }) => document_name)
  const before = names()
  // Creating the note still works and the write of its text fails, so there is a new note to clean
  // up.
  services.fail({ method: 'PUT', path: '/', status: 400 })
  expect(await copyToNewNote(sessionId, textCopy('Letter'))).toBe(false)
  expect(names()).toEqual(before)
})

it('drops a copy when its patient is removed meanwhile', async () => {
  // Not awaited, so that the removal is requested while the copy is under way.
  const copying = copyToNote(sessionId, documentId, textCopy('Letter'))
  const removal = withPatientRemoval(sessionId, () => storedText())
  expect(await addToContext(sessionId, haemoglobin('13'))).toBe(false)
  // The text is read inside the removal, so 'Typed' shows that the dropped copy had written
  // nothing by then. The copy to the context, asked for after the removal, is refused too.
  expect([await copying, await removal]).toEqual([false, 'Typed'])
})

it('leaves the doctor in the tab to which they went during a slow copy', async () => {
  const copying = copyToNote(sessionId, documentId, textCopy('Letter'))
  // A finished copy normally selects its note, as an earlier test expects. A tab chosen in the
  // meantime takes precedence.
  useAppStore.getState().setSessionV2Ui(sessionId, { selected_tab: 'transcript' })
  expect([await copying, sessionOf(sessionId)?.ui.selected_tab]).toEqual([true, 'transcript'])
})

it('puts the verbatim hint into the context once, before the readings', async () => {
  // Two copies, since a hint added with every copy would first show up twice after the second one.
  for (const value of ['13', '9']) await addToContext(sessionId, haemoglobin(value))
  const text = await storedText(findContextDocument(sessionId)!.document_id)
  expect(text).toMatch(/^Preserve these values verbatim\n\n### Lab Results/)
  expect(
    markdownWrites()
      .at(-1)!
      .match(/verbatim/g),
  ).toHaveLength(1)
  expect(sessionOf(sessionId)?.ui.selected_tab).toBe('context')
})

it('has the copy in a context that is opened before it has arrived', async () => {
  const copying = addToContext(sessionId, haemoglobin('13'))
  // Opened without awaiting the copy. The blocks must already contain it, or the doctor would edit
  // a context that lacks the reading.
  const { blocks } = await new ContextDraft(sessionId).open({ read: () => undefined, prepend: () => {} })
  expect(blocksToMarkdown(blocks)).toContain('Haemoglobin')
  await copying
})

/** What copying a section from a record adds to a note. */
function copiedSection(section: PrescriptionSection, date = '17 Dec 2025'): string {
  // The flow turns requests down while the records tab is not active.
  useAppStore.setState({ isRecordsTabActive: true })
  const flow = createCopyFlow(sessionId)
  // The promise settles when the request is carried out or closed, so awaiting it here would hang.
  // The pending copy can be read straight away.
  void flow.onCopyPrescriptionSections([section], undefined, date)
  const { copy } = flow.state.getState().pending!
  flow.close()
  return blocksToMarkdown('sectionBlocks' in copy ? copy.sectionBlocks : [])
}

it('says in the context from which earlier day a copied section is, and mixes no two days', async () => {
  useAppStore.setState({ isRecordsTabActive: true })
  const flow = createCopyFlow(sessionId)
  const findings = sectionOf('EXAMINATION_FINDINGS', { rows: [{ finding: 'Wheeze' }] })
  const chest = { ...findings, attrs: { ...findings.attrs, displayName: 'Chest' } }
  // The first day comes twice and today comes last. The repeat adds no second heading, another day
  // gets a heading of its own, and today's section carries no day.
  for (const date of ['08 Oct 26', '08 Oct 26', '03 Sept 26', localDayLabel(new Date())]) {
    void flow.onCopyPublishedSections([chest], 'other', undefined, date)
    await flow.carryOut((copy) => addToContext(sessionId, copy))
  }
  const text = await storedText(findContextDocument(sessionId)!.document_id)
  // Keeps headings and findings alone, in order. Four copies give three pairs, so a finding that
  // landed under the wrong day would break the pattern.
  expect(text.match(/^#.*|Wheeze/gm)).toEqual(
    ['### Chest (08 Oct 26)', '### Chest (03 Sept 26)', '### Chest'].flatMap((title) => [title, 'Wheeze']),
  )
})

it('says on which earlier day copied vitals were measured', () => {
  // The three notes cover an empty one, which becomes the day, a text, to which the day is added,
  // and one that already has a day and keeps it.
  const rows = ['', 'Sitting', '01 Dec 26'].map((notes) => ({ vital_name: 'Pulse', value: '78', notes }))
  const payload = { headers: [], rows }
  const vitals = { kind: 'VITAL_TABLE', key: 'v', display_name: 'Vitals', order: 2, payload } as const
  for (const notes of ['17 Dec 2025', 'Sitting; 17 Dec 2025', '01 Dec 26'])
    expect(copiedSection(vitals)).toContain(`| ${notes} |`)
  // A section from today needs no day, so 'Sitting' stays as it was.
  expect(copiedSection(vitals, localDayLabel(new Date()))).toContain('| Sitting |')
})

it('says on which earlier day copied lab results were measured', () => {
  const rows = ['', '15 Dec 2025'].map((date) => ({ test_name: 'Haemoglobin', value: '13.8', date }))
  const results = { kind: 'LAB_RESULTS', key: 'l', display_name: 'Lab Results', order: 9 } as const
  // The row has no date and the section no headers, so a Date column has to be added. The `s` flag
  // lets the pattern span the table's lines.
  const undated = copiedSection({ ...results, payload: { headers: [], rows: rows.slice(0, 1) } })
  expect(undated).toMatch(/Date.*\| 17 Dec 2025 \|/s)
  // A result without a value, with nothing but its flag, still gets the day.
  const flagged = [{ test_name: 'Ampicillin', out_of_range: 'Resistant' }]
  expect(copiedSection({ ...results, payload: { headers: [], rows: flagged } })).toContain('| 17 Dec 2025 |')
  // The same rows under a Date column with a varying key. With 'date' the empty cell is filled and
  // the row with its own day keeps it. With 'taken' the record's day is not added.
  const dated = (key: string) =>
    copiedSection({ ...results, payload: { headers: [{ key, label: 'Date', type: 'text' }], rows } })
  expect(dated('date')).toMatch(/\| 17 Dec 2025 \|.*\| 15 Dec 2025 \|/s)
  expect(dated('taken')).not.toContain('17 Dec 2025')
})

it('drops the day of a copied lab result, which has its own in the record, when another value is typed', () => {
  const headers = [{ key: 'date', label: 'Date' }]
  const rows = [{ test_name: 'HbA1c', value: '6.1', date: '15 Dec 2025' }]
  const copied = forAnotherSession(sectionOf('LAB_RESULTS', { headers, rows }), '17 Dec 2025')
  const row = copied.content![0]!.content![0]!.attrs!
  // The row's own 15 Dec goes before the 17 Dec of the record.
  expect(row).toMatchObject({ customFields: { date: '15 Dec 2025' } })
  const column = labResultTableConfig.columns.find(({ key }) => key === 'value')!
  // The day belonged to 6.1. Once 5.2 is typed it would be wrong, so it is emptied.
  expect(withoutMeasuredDay(labResultTableConfig, column, row, '5.2')).toMatchObject({
    customFields: { date: '' },
  })
})

it('copies no date of a test that has passed, and adds to "since 5 days" the day on which it was true', () => {
  // Lies ahead whenever the test runs, so it must survive, while the fixed `test_on` has passed
  // and leaves an empty cell.
  const repeat_on = dayMonthYear(addDays(new Date(), 30))
  const row = { investigation: 'Creatinine', repeat_on, remarks: '1 week' }
  const payload = { headers: [], rows: [{ ...row, test_on: '20 Dec 2025' }] }
  const tests = { kind: 'LAB_INVESTIGATIONS', key: 'l', display_name: 'Tests', order: 9, payload } as const
  expect(copiedSection(tests)).toContain(`| Creatinine |  | ${repeat_on} | 1 week |`)

  // The record is a week old, so 'In 8 days' means -7 + 8 = tomorrow and becomes that date, with
  // ', fasting' kept. 'In 7 days' has run out today and '28 weeks' is no such phrase, so both stay
  // as written.
  const [lastWeek, due] = [addDays(new Date(), -7), addDays(new Date(), 1)]
  const rows = ['In 8 days, fasting', 'In 7 days', '28 weeks'].map((test_on) => ({
    investigation: 'Urea',
    test_on,
  }))
  const later = copiedSection({ ...tests, payload: { headers: [], rows } }, localDayLabel(lastWeek))
  for (const when of [`${dayMonthYear(due)}, fasting`, 'In 7 days', '28 weeks'])
    expect(later).toContain(`| Urea | ${when} |`)

  // Spans in days and weekdays get the day on which they were true. Years and ages stay as they
  // are, and a text that already says 'as of' is not given a second day.
  for (const [since, shown] of [
    ['5 days', '5 days as of 17 Dec 2025'],
    ['5 years', '5 years'],
    ['age 6 months', 'age 6 months'],
    ['Monday', 'Monday as of 17 Dec 2025'],
    ['2-3 days', '2-3 days as of 17 Dec 2025'],
    ['this morning as of 01 Dec 2025', 'this morning as of 01 Dec 2025'],
  ] as const) {
    const items = [`**Cough** (Since: ${since}; Onset: Yesterday; Duration: 1 week; Note: 3 days)`]
    const symptoms = {
      kind: 'LIST',
      key: 'symptoms',
      display_name: 'Symptoms',
      order: 1,
      payload: { items },
    } as const
    expect(copiedSection(symptoms)).toContain(
      `Since: ${shown}; Onset: Yesterday as of 17 Dec 2025; Duration: 1 week as of 17 Dec 2025; Note: 3 days`,
    )
  }
})

it('says on which day an earlier "Today" was, and copies no suggestions of the earlier consultation', () => {
  const rows = ['Today', 'Tomorrow', 'At night'].map((timing) => ({ procedure_name: 'Dressing', timing }))
  const payload = { headers: [], rows }
  const procedures = { kind: 'PROCEDURES', key: 'p', display_name: 'Procedures', order: 9, payload } as const
  expect(copiedSection(procedures)).toMatch(
    /Today as of 17 Dec 2025.*Tomorrow as of 17 Dec 2025.*At night \|/s,
  )

  const suggested = { investigation: 'Chest X-ray' }
  const tests = sectionOf('LAB_INVESTIGATIONS', {
    rows: [{ investigation: 'CBC' }],
    ai_suggestions: [suggested],
  })
  // Makes sure that the suggestion is in the source, since its absence from the copies would
  // otherwise prove nothing.
  expect(JSON.stringify(tests)).toContain('X-ray')
  const onlySuggestions = newPrescribedMedicationsSection('m', 1, [{ drug_name: 'Cetirizine' }])
  for (const adapt of [forAnotherSession, forAnyPatient]) {
    const { content } = adapt({ type: 'doc', content: [tests, onlySuggestions] })
    // The medication section consists of suggestions alone, so it is dropped as a whole instead of
    // being copied empty.
    expect(content).toHaveLength(1)
    // The negative lookahead rejects the suggested test anywhere in the copy, while the ordered
    // CBC must remain.
    expect(JSON.stringify(content)).toMatch(/^(?!.*X-ray).*CBC/)
  }
})

it('copies the date of a follow-up unless it has passed, without the interval, which counted from an earlier day', () => {
  const copied = (interval: string, date = '2127-01-15') => {
    const payload = { date, interval, notes: 'Bring reports' }
    const section = { kind: 'FOLLOW_UP', key: 'f', display_name: 'Follow-up', order: 13, payload } as const
    return copiedSection(section)
  }
  // Marks the boundary: a date two days ahead is left out, so the notes are all that is copied,
  // while one three days ahead is kept.
  const [inTwoDays, inThreeDays] = [addDays(new Date(), 2), addDays(new Date(), 3)]
  expect(copied('30 days', localDayText(inTwoDays))).toBe('### Follow-up\n\n**Notes**: Bring reports')
  expect(copied('30 days', localDayText(inThreeDays))).toContain(formatShortDate(inThreeDays))
  // An interval such as '30 days' vanishes, and 'After 1 week, fasting' keeps its instruction.
  // 'Day 5 of the cycle' has a number but is no interval, so it stays whole.
  for (const [interval, shown] of [
    ['30 days', ''],
    ['After 1 week, fasting', ' (fasting)'],
    ['Fasting', ' (Fasting)'],
    ['Day 5 of the cycle', ' (Day 5 of the cycle)'],
  ] as const)
    expect(copied(interval)).toContain(`Wed, 15 Jan 27${shown}\n`)
})

it('copies no last day of a course that is over', () => {
  const next = `until ${dayMonthYear(addDays(new Date(), 30))}`
  const rows = ['until 05 Mar 2024', next, '5 days'].map((duration) => ({ duration }))
  const copied = JSON.stringify(forAnotherSession(sectionOf('MEDICATION_TABLE', { rows })))
  // Reads the durations in row order: the past end is emptied, the coming one is kept, and '5
  // days' names no date that could be over.
  expect(copied.match(/(?<="duration":")[^"]*/g)).toEqual(['', next, '5 days'])
})

it("counts the follow-up of a favourite note from today, not from the day of the other patient's visit", () => {
  const nextDay = formatShortDate(addDays(new Date(), 1))
  // A date ahead and a date long past must both give tomorrow, since 'After 1 Day' counts from
  // today. The interval stays here, unlike in a copy from the same patient's record.
  for (const date of ['2125-01-15', '2024-01-15'])
    expect(
      JSON.stringify(forAnyPatient(sectionOf('FOLLOW_UP', { date, interval: 'After 1 Day, fasting' }))),
    ).toMatch(new RegExp(`${nextDay}.*After 1 Day, fasting`))
})

it('settles every request, with false unless something was copied', async () => {
  useAppStore.setState({ isRecordsTabActive: false })
  const flow = createCopyFlow(sessionId)
  // A menu must not open over another tab
  expect([await flow.onCopyToNote('Late'), flow.state.getState().pending]).toEqual([false, null])
  useAppStore.setState({ isRecordsTabActive: true })
  const closed = flow.onCopyToNote('One')
  flow.close()
  // Neither of these is carried out, because a newer request takes the place of the pending one.
  // Both must still settle, or their callers would wait forever.
  const [first, second] = [flow.onCopyToNote('One'), flow.onCopyToNote('Two')]
  const thrown = flow.onCopyToNote('One')
  // A copy that throws settles its request with false instead of passing the error on.
  await flow.carryOut(() => Promise.reject(new Error('Broken')))
  // A blank text has nothing to copy and resolves to false as well.
  expect(await Promise.all([flow.onCopyToNote(' '), closed, first, second, thrown])).toEqual(
    Array(5).fill(false),
  )

  const running = flow.onCopyToNote('One')
  // Not awaited, so the copy counts as running while the next calls are made.
  void flow.carryOut(async () => true)
  // Closing does not cancel a running copy, whose request still resolves to true.
  flow.close()
  const blocked = [
    flow.onCopyPublishedSections([{ type: 'sectionBlock' }], 'other'),
    flow.onCopyToNote('Two'),
  ]
  expect(await Promise.all([running, ...blocked])).toEqual([true, false, false])
  // One message for each of the two blocked requests. The earlier ones that ended in false showed
  // none.
  expect(toasts).toEqual(Array(2).fill('A copy is already in progress'))
})
