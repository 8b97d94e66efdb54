/*
 * Checks that edits, removals and reads are refused with the right message or code, and that a
 * refused edit leaves no suggestion behind. The first table sends malformed or conflicting
 * operations to one note with mixed section kinds. The versions group changes a section after it
 * was read and checks which sections are reported as stale. The last group covers the choice of
 * note: read-only, unknown, busy, closed, or stopped midway. Tests share the same session and note
 * ids, so each sets up its own note with openNote before calling a tool.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { sleep } from '@common/sleep.ts'
import { sessionOf, useAppStore } from '@/core/store'
import { cancelAgentRun, startAgentRun } from '@/features/note'
import { preloadSuggestionCards } from '../suggestions'
import { editNote, readNote, removeSection } from '.'
import type { EditNoteInput } from './base-versions'
import { noteVersion } from './model/agent-sections'
import {
  inPayload,
  narrative,
  NOTE,
  openNote,
  replaceWords,
  sample,
  SESSION,
  storedDocument,
  toolCall,
} from './tools.testing'

/**
 * Defaults to replacing "one" with "two" in the open note, so a test passes just the fields it is
 * about. The input is spread last and therefore wins.
 */
const edit = (input: Partial<EditNoteInput>, signal?: AbortSignal) =>
  editNote(SESSION, { document_id: NOTE, ops: [replaceWords('one', 'two')], ...input }, toolCall(signal))

/**
 * The path ends in "-", which in a JSON Pointer stands for the place after the last element, so
 * the table would be added at the end.
 */
const addTable = (kind: string, row: object) => ({
  op: 'add',
  path: '/sections/-',
  value: { display_name: 'New', kind, payload: { rows: [row] } },
})

/**
 * The final 1 is the section index: the prescription is the second section of the note opened in
 * the test below.
 */
const inTable = (op: string, path: string, value?: unknown) => inPayload(op, path, { value }, 1)

// Each case pairs the operations with a part of the expected message, since toThrow matches a
// substring. Operations are counted from 0, so "Op 1" is the second. The list of 51 is one over
// the limit of 50. The "__proto__" row goes through JSON.parse because that makes it an ordinary
// own key, whereas an object literal would treat it as the prototype.
it.each([
  [[], 'ops must be a non-empty array'],
  [Array.from({ length: 51 }, () => ({})), 'At most 50 ops per call'],
  [[{ op: 'delete', path: '/x' }], 'Op 0: unknown op "delete"; use add, replace,'],
  [[replaceWords('dry', 'wet'), { op: 'remove', path: '/sections/0' }], 'Op 1: use remove_section'],
  [[inTable('remove', 'rows/-1')], 'the row index must be a 0-based number, got "-1"'],
  [[inTable('remove', 'rows/2')], 'Row 2 does not exist; the table has 2 rows.'],
  [[inTable('add', 'rows/3', {})], 'at 3 is past the end'],
  [[inTable('add', 'rows/-', { dosage: 1 })], 'cells.dosage must be a string'],
  [[inTable('add', 'rows/-', JSON.parse('{"__proto__": "x"}'))], 'Column "__proto__" does not exist'],
  [[inTable('add', 'rows/0/timing', 'Whenever')], '"Whenever" is not one of the allowed values for Timing.'],
  [
    [inTable('add', 'rows/0/notes', 'a'), inTable('remove', 'rows/0/notes')],
    'Op 1: Another op already changes',
  ],
  [
    [inTable('add', 'rows/0/notes', 'a'), inTable('remove', 'rows/0')],
    'Op 1: it changes the same part of the note as op 0',
  ],
  [[inTable('test', 'rows/0/notes', 'Other')], 'test failed at /sections/1/payload/rows/0/notes'],
  [[inTable('add', 'headers', [])], 'Edit the rows of "prescription" with'],
  [[inPayload('add', '__proto__', { value: {} })], 'path not found'],
  [[inPayload('add', 'constructor/prototype/x', { value: 1 })], 'path not found'],
  [[replaceWords('cough', 'x')], 'old occurs more than once'],
  [[replaceWords('Night', 'x')], 'old appears 2 times in that section'],
  [[replaceWords('**dry**', 'x')], 'old was not found. Quote words exactly'],
  [[replaceWords('dry', 'one\n\ntwo')], 'new must be inline text'],
  [
    [inPayload('insert_after', 'markdown', { anchor: 'For fever', text: 'x' }, 1)],
    'The anchor is inside a table row',
  ],
  [
    [{ op: 'move', path: '/sections/0', from: '/sections/4' }],
    '"free-text-0" is free text outside any section',
  ],
  [
    [addTable('LAB_RESULTS', { test_name: 'CRP', out_of_range: true })],
    'out_of_range takes High, Normal or Low.',
  ],
  [[addTable('PATIENT_MEDICAL_HISTORY', { allergen: 'Nuts' })], 'Each row needs a condition.'],
  [[addTable('MEDICATION_TABLE', { drug_name: 'A', dose: '5 ml' })], 'Column "dose" does not exist'],
  [[addTable('LIST', {})], 'The payload of a LIST section needs items.'],
  [[inPayload('add', 'rows/-', { value: { allergen: 'Nuts' } }, 2)], 'Each row needs a condition.'],
  [
    [inPayload('insert_after', 'items/2', { anchor: 'Sore throat', text: '- Headache' }, 3)],
    'insert_after cannot add to these entries.',
  ],
  [
    [inPayload('remove', 'items/0', {}, 3), inPayload('remove', 'items/2', {}, 3)],
    'Op 1: an earlier op has moved this entry.',
  ],
])('refuses %j, and suggests nothing', async (ops, message) => {
  // A paragraph outside any section. It comes last, at index 4, and is the "free-text-0" that the
  // move case names.
  const loose = { type: 'paragraph', content: [{ type: 'text', text: 'Loose' }] }
  // The paths in the cases depend on this order: 0 narrative, 1 prescription, 2 allergies, 3
  // symptoms. "Night" is passed as both arguments and "cough" occurs twice in the text, which the
  // two cases about repeated words need.
  const note = openNote(
    narrative('Night', 'Night cough, **dry** cough'),
    sample('prescription'),
    sample('allergies'),
    sample('symptoms'),
    loose,
  )
  await expect(note.edit(...ops)).rejects.toThrow(message)
  // Some cases start with a valid operation, such as dry to wet, so this also proves that nothing
  // is kept from a call that fails later on.
  expect(note.pending()).toEqual([])
})

describe('versions', () => {
  /** The doctor types in section b after the agent has read the note. */
  function changedNote() {
    const note = openNote(narrative('a', 'one'), narrative('b', 'one more'))
    // Must be read before the typing below, so that the version of b is out of date while that of
    // a still holds.
    const read = note.sections()
    // Turns the text of b from "one more" into "one or more".
    note.typeBefore('more', 'or ')
    // Builds a version test for the section at index. The second argument picks whose version to
    // send, for when an earlier operation has moved the sections.
    const test = (index: number, of = index) => ({
      op: 'test',
      path: `/sections/${index}/version`,
      value: read[of]!.version,
    })
    return { note, read, test }
  }
  // Arrays in toMatchObject must have the same length, so the listed keys are exactly the stale
  // sections, in that order.
  const stale = (message: RegExp, ...keys: string[]) => ({
    code: 'stale',
    message: expect.stringMatching(message) as string,
    data: { stale_sections: keys.map((key) => ({ key })) },
  })
  const move = { op: 'move', path: '/sections/0', from: '/sections/1' }

  it('lets an edit of an unchanged section pass, and a test wins over base_versions', async () => {
    const { test } = changedNote()
    const ops = [test(0), replaceWords('one', 'two')]
    // The version "old" would make a stale, but the test operation carries the right one and
    // decides. The change in b does not matter, as b is not edited.
    expect((await edit({ ops, base_versions: { a: 'old' } })).suggestions).toHaveLength(1)
  })

  it('replies with the sections that changed', async () => {
    const { test, read } = changedNote()
    const ops = [test(0), test(1), replaceWords('one', 'two'), replaceWords('one', 'two', 1)]
    // Versions per section single out b. The version of the whole note, used next, cannot tell
    // which section changed, so both keys come back.
    await expect(edit({ ops })).rejects.toMatchObject(stale(/^These sections changed/, 'b'))
    await expect(edit({ base_version: noteVersion(read) })).rejects.toMatchObject(
      stale(/^The note changed since you read it\./, 'a', 'b'),
    )
    // A move changes the order of the sections, so a version test on one section is not enough and
    // the version of the note is asked for.
    await expect(edit({ ops: [test(0), move] })).rejects.toMatchObject(
      stale(/base_version is missing/, 'a', 'b'),
    )
  })

  it("blames the doctor's change for an operation that no longer applies", async () => {
    const { test } = changedNote()
    // "one more" is no longer in b, which now reads "one or more". The agent should hear that the
    // note changed, not that its quote was wrong.
    const ops = [test(1), replaceWords('one more', 'none', 1)]
    await expect(edit({ ops })).rejects.toMatchObject(stale(/^The note changed/, 'a', 'b'))
  })

  it("resolves a version test's index after an earlier move", async () => {
    const { note, test } = changedNote()
    // After the move the order is b, a. Index 1 is now a, so the test sends the version read at
    // index 0, and the replacement also goes to index 1.
    const ops = [move, test(1, 0), replaceWords('one', 'two', 1)]
    expect((await edit({ ops, base_version: noteVersion(note.sections()) })).suggestions).toHaveLength(2)
  })

  it('removes a section only on the current version', async () => {
    const { note, read } = changedNote()
    // The default is worked out on each call, so remove sends the current version unless a test
    // passes the older read.
    const remove = (section_key: string, sections = note.sections()) =>
      removeSection(
        SESSION,
        { document_id: NOTE, section_key, base_version: noteVersion(sections) },
        toolCall(),
      )
    await expect(remove('a', read)).rejects.toMatchObject(stale(/check again before removing/, 'a', 'b'))
    await expect(remove('z')).rejects.toMatchObject({ code: 'invalid_section' })
    expect((await remove('a')).suggestions).toMatchObject([
      { section_key: 'a', summary: 'Remove section "a"' },
    ])
    note.accept()
    expect(note.sections()).toMatchObject([{ key: 'b' }])
  })
})

describe('the target note', () => {
  it.each([
    ['transcript', 'read_only'],
    ['unknown', 'no_active_document'],
    [NOTE, 'note_busy'],
  ])('refuses %s with %s', async (document_id, code) => {
    // Making the editor read-only is what leaves the open note busy in the third case; the first
    // two are refused because of their ids.
    openNote(narrative('a', 'one')).editor.setEditable(false)
    await expect(edit({ document_id })).rejects.toMatchObject({ code })
  })

  it('is busy, not unknown, while a note without a document is being written', async () => {
    openNote()
    // A request that never settles keeps the run in progress for the whole test.
    const fetch = vi.spyOn(globalThis, 'fetch').mockReturnValue(new Promise(() => {}))
    startAgentRun({ sessionId: SESSION, templateId: 'soap', streamKey: 'stream' })
    // Registered before the assertions, so the run is cancelled and fetch restored even if one of
    // them fails.
    onTestFinished(() => {
      cancelAgentRun('stream')
      fetch.mockRestore()
    })
    // The stream key serves as the document_id, as the note has no document of its own yet.
    const document_id = 'stream'
    await expect(readNote(SESSION, { document_id }, toolCall())).rejects.toMatchObject({ code: 'note_busy' })
    await expect(edit({ document_id })).rejects.toMatchObject({ code: 'note_busy' })
  })

  it("switches to the note's tab once the mouse rests, and stops waiting for its editor on abort", async () => {
    openNote()
    useAppStore.getState().addSessionV2Document(SESSION, storedDocument('closed'))
    const call = new AbortController()
    await preloadSuggestionCards()
    document.dispatchEvent(new MouseEvent('mousedown'))
    // Left unawaited, because the call stays pending until the abort below. The tab must still be
    // the old one after 100 ms, since the mouse was pressed just before, and is then polled until
    // it switches.
    const result = edit({ document_id: 'closed' }, call.signal)
    await sleep(100)
    expect(sessionOf(SESSION)?.ui.selected_tab).toBe(NOTE)
    await expect.poll(() => sessionOf(SESSION)?.ui.selected_tab).toBe('closed')
    call.abort()
    await expect(result).rejects.toThrow('That note is not open in the editor.')
  })

  it('gets no suggestion from a call that was stopped before the note was ready', async () => {
    const note = openNote(narrative('a', 'one'))
    const call = new AbortController()
    const result = edit({}, call.signal)
    // Aborts in the same turn as the call, before any awaited step of the edit can continue.
    call.abort()
    await expect(result).rejects.toThrow('aborted')
    expect(note.pending()).toEqual([])
  })
})
