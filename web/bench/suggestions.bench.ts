/*
 * Measures what the assistant costs in a long note: reading it, suggesting 50 edits, and the share
 * of a keystroke that its extension takes. Three notes are opened and stay mounted: one without
 * the extension, one with it but no suggestion, and one with all suggestions pending. The same
 * letter is typed into each by turns, and the first note's time is subtracted from the others', so
 * the last two rows show only what was added.
 */
import '@/core/ui/theme/theme.css'
import type { Editor } from '@tiptap/core'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { editNote, readNote } from '@/features/askai/tools'
import { buildNoteEditorExtensions, TiptapWysiwygEditor } from '@/features/editor'
import { registerOpenEditor } from '@/features/note'
import { sectionsToDocument } from '@/features/note/sections'
import type { Bench } from './bench'
import { longNote } from './long-note'
import { under } from './targets'
import { nextFrame, timeRow, until } from './timing'

const SECTIONS = 60
const SUGGESTIONS = 50
const KEYS = 300

const call = { requestId: 1, signal: new AbortController().signal, progress() {} }

/**
 * Resolves once the editor is ready, its tables are drawn and it is registered. The three notes
 * share the name `bench` and differ in `documentId`.
 */
async function openNote(documentId: string, customExtensions = buildNoteEditorExtensions()) {
  const page = document.body.appendChild(document.createElement('div'))
  page.style.cssText = 'position: fixed; inset: 0; overflow-y: auto'
  const props = { initialJSON: sectionsToDocument(longNote(SECTIONS)), customExtensions, onChange() {} }
  const editor = await new Promise<Editor>((onEditorReady) =>
    createRoot(page).render(createElement(TiptapWysiwygEditor, { ...props, onEditorReady })),
  )
  await until(() => page.querySelector('.medication-row'))
  registerOpenEditor('bench', {
    documentId,
    getEditor: () => editor,
    isEditable: () => true,
    save: async () => true,
  })
  return {
    page,
    read: () => readNote('bench', { document_id: documentId }, call),
    /** In the first paragraph, which shifts every suggestion. */
    type: () => editor.view.dispatch(editor.state.tr.insertText('a', 2)),
  }
}

/** A change in each later section: words in a narrative, a cell in a table. */
async function suggestEverywhere(note: Awaited<ReturnType<typeof openNote>>): Promise<number> {
  const { document_id, version, sections } = await note.read()
  // Section 0 is left alone, for the typing goes there. With `slice(1, 51)`, index 0 is therefore
  // section 1, and its path is `/sections/1/payload`.
  const ops = sections.slice(1, 1 + SUGGESTIONS).map(({ kind, payload }, index) => {
    const path = `/sections/${index + 1}/payload`
    return kind === 'NARRATIVE'
      ? { op: 'replace', path: `${path}/markdown`, value: `${String(payload.markdown)} Does not smoke.` }
      : { op: 'replace', path: `${path}/rows/0/duration`, value: '7 days' }
  })
  const ms = await timed(() => editNote('bench', { document_id, base_version: version, ops }, call))
  // Not part of the measured time, but typing must not begin until all 50 are in the page.
  await until(
    () => note.page.querySelectorAll('.ask-ai-card, [data-suggested-values-strip]').length === SUGGESTIONS,
  )
  return ms
}

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The mean of the middle half: the clock is too coarse for a median, and a plain mean follows every hiccup. */
function typical(times: number[]): number {
  // With 300 times this is `slice(75, -75)`: the fastest and the slowest 75 go, and 150 are
  // averaged.
  const middle = times.toSorted((a, b) => a - b).slice(times.length / 4, -times.length / 4)
  return middle.reduce((sum, time) => sum + time, 0) / middle.length
}

const addedRow = (what: string, time: number, limitMs: number) => ({
  what,
  measured: `${time.toFixed(2)} ms`,
  target: under(limitMs, 'ms', time),
})

const bench: Bench = {
  title: `The assistant in a note of ${SECTIONS} sections`,
  async run() {
    const bare = await openNote(
      'bare',
      buildNoteEditorExtensions().filter(({ name }) => name !== 'askAiSuggestions'),
    )
    const idle = await openNote('idle')
    const busy = await openNote('busy')
    // Must come before any key in this note, for each later read follows one.
    const cold = await timed(idle.read)
    const editMs = await suggestEverywhere(busy)

    // In turns, so that the machine's load weighs on all alike
    const notes = [bare, idle, busy]
    const keys = notes.map((): number[] => [])
    const reads: number[] = []
    for (let key = 0; key < KEYS; key++) {
      for (const [index, note] of notes.entries()) {
        await nextFrame()
        keys[index]!.push(await timed(note.type))
      }
      // The letter just typed has changed the note, so each read meets a new document.
      reads.push(await timed(idle.read))
    }
    const [without, none, many] = keys.map(typical) as [number, number, number]
    // If typing had withdrawn some, the last row would be measured with fewer than 50 pending.
    if ((await busy.read()).pending_suggestions?.length !== SUGGESTIONS)
      throw new Error('Suggestions were withdrawn')
    return [
      timeRow('read_note, cold', cold, 50),
      timeRow('read_note after a key', typical(reads), 5),
      timeRow(`edit_note with ${SUGGESTIONS} operations`, editMs),
      timeRow("a key's transaction without the extension", without),
      // Nothing, as far as a clock that ticks in tenths of a millisecond can tell
      addedRow('added with no suggestion pending', none - without, 0.2),
      addedRow(`added by ${SUGGESTIONS} pending suggestions`, many - without, 1),
    ]
  },
}

export default bench
