/*
 * Compares the note views with a bare Tiptap editor on the same content, once for typing and once
 * for streaming. Each pair shares its driver, typeInTheMiddle or whileStreaming, so that the two
 * differ just in what stands behind the page. The service calls and fetch are replaced on the live
 * objects and not put back, so this relies on a page of its own, and streamNote, which takes over
 * fetch, comes last.
 */
import '@/core/ui/theme/theme.css'
import { Editor, type JSONContent } from '@tiptap/core'
import { createElement, type ReactElement } from 'react'
import { createRoot } from 'react-dom/client'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { sleep } from '@common/sleep.ts'
import { useAppStore } from '@/core/store'
import {
  buildDefaultEditorExtensions,
  DocumentNoteView,
  storedMarkdownToJson,
  StreamingNoteView,
} from '@/features/editor'
import { getOpenEditor } from '@/features/note'
import { sectionsToDocument, sectionsToMarkdown } from '@/features/note/sections'
import { scribeService, splitSessionDocuments } from '@/features/recording/engine'
import type { Bench } from './bench'
import { longNote, sectionAt } from './long-note'
import { atMost, under } from './targets'
import { describeLongestTask, longestTaskDuring, nextFrame, percentile, timeTyping, timesRow } from './timing'

const SECTIONS = 60
/**
 * Five events for each of the 60 sections; at 30 a second they take about 10 s.
 */
const EVENTS = 300
const EVENT_EVERY_MS = 1000 / 30

function newPage(): HTMLElement {
  const page = document.body.appendChild(document.createElement('div'))
  page.style.cssText = 'position: fixed; inset: 0; display: flex; flex-direction: column; overflow-y: auto'
  return page
}

/**
 * A new QueryClient each time keeps one round from finding data cached by another. The returned
 * function closes the page.
 */
function show(view: ReactElement): () => void {
  const page = newPage()
  const root = createRoot(page)
  root.render(createElement(QueryClientProvider, { client: new QueryClient() }, view))
  return () => {
    root.unmount()
    page.remove()
  }
}

function openBare(content?: JSONContent) {
  const page = newPage()
  const attributes = { class: 'scribe-editor' }
  const editor = new Editor({
    element: page,
    content,
    extensions: buildDefaultEditorExtensions(),
    editorProps: { attributes },
  })
  const close = () => {
    editor.destroy()
    page.remove()
  }
  return { editor, close }
}

async function typeInTheMiddle(editor: Editor): Promise<number[]> {
  await sleep(300)
  // Every narrative section of longNote has a bold word, so this lands in running text, at the
  // 31st such paragraph.
  const paragraph = editor.view.dom.querySelectorAll('p:has(strong)')[SECTIONS / 2]!
  editor.chain().setTextSelection(editor.view.posAtDOM(paragraph, 0)).scrollIntoView().run()
  editor.view.focus()
  const text = 'Advised rest and plenty of fluids and to come back if the fever goes on '.repeat(2)
  const times = await timeTyping(text)
  if (!editor.state.doc.textContent.includes(text)) throw new Error('The letters did not reach the note')
  return times
}

async function typeInNote(): Promise<number[]> {
  const data = { tiptap_json: sectionsToDocument(longNote(SECTIONS)) }
  scribeService.getDocument = async () => ({ ok: true, status_code: 200, data })
  const close = show(createElement(DocumentNoteView, { sessionId: 'bench', documentId: 'note' }))
  const editor = () => getOpenEditor('bench', 'note')?.getEditor()
  // The handle appears only once the view has opened its editor, so it is looked up again on each
  // frame.
  while (!editor()) await nextFrame()
  return typeInTheMiddle(editor()!).finally(close)
}

function typeInBare(): Promise<number[]> {
  const { editor, close } = openBare(storedMarkdownToJson(sectionsToMarkdown(longNote(SECTIONS))))
  return typeInTheMiddle(editor).finally(close)
}

/** Sends the events at their rate, and gives the longest task meanwhile. */
function whileStreaming(send: (order: number, step: number) => void): Promise<number> {
  return longestTaskDuring(async () => {
    const start = performance.now()
    for (let event = 0; event < EVENTS; event++) {
      // Event 7 sends section 1 at step 3; event 299 ends with section 59 at step 5.
      send(Math.floor(event / 5), (event % 5) + 1)
      // The deadline counts from the start and not from the last event, so one slow event does not
      // delay all later ones.
      await sleep(start + (event + 1) * EVENT_EVERY_MS - performance.now())
    }
    await sleep(200)
  })
}

async function streamNote(): Promise<number> {
  let stream: ReadableStreamDefaultController<Uint8Array> | undefined
  // The start callback runs when the stream is built, that is when the view calls fetch. Until
  // then stream is undefined, which is why the sending waits a while after the view is shown.
  window.fetch = async () =>
    new Response(new ReadableStream<Uint8Array>({ start: (controller) => void (stream = controller) }))
  const close = show(
    createElement(StreamingNoteView, {
      sessionId: 'bench',
      templateId: 'bench',
      streamKey: 'stream:bench:1',
    }),
  )
  await sleep(500)
  const result = await whileStreaming((order, step) => {
    // The path is an index: step 1 adds the section at the end of the list, and steps 2 to 5
    // replace it there.
    const delta = [
      { op: step === 1 ? 'add' : 'replace', path: `/sections/${order}`, value: sectionAt(order, step) },
    ]
    stream!.enqueue(new TextEncoder().encode(`data: ${JSON.stringify({ type: 'STATE_DELTA', delta })}\n\n`))
  })
  // Ten table sections, orders 3 to 57, with 12 rows each. Counted before close removes the page.
  if (document.querySelectorAll('.medication-row').length !== 120)
    throw new Error('The note did not arrive whole')
  close()
  return result
}

/** Replaces the whole text at each event. */
function streamBare(): Promise<number> {
  const { editor, close } = openBare()
  return whileStreaming((order, step) => {
    // The finished sections so far and the one in progress: event 7 gives section 0 whole and
    // section 1 at step 3.
    const sections = [...longNote(order).sections, sectionAt(order, step)]
    editor.commands.setContent(storedMarkdownToJson(sectionsToMarkdown({ sections })))
  }).finally(close)
}

const bench: Bench = {
  title: `A note of ${SECTIONS} sections with ten tables of 12 rows`,
  async run() {
    useAppStore
      .getState()
      .setSessionV2Content('bench', splitSessionDocuments([{ document_id: 'note', document_type: 'notes' }]))
    // Answers saves within the page, so typing needs no server.
    scribeService.updateDocument = async () => ({
      ok: true,
      status_code: 200,
      data: { presigned_url: 'data:,' },
    })
    const bare: number[] = []
    const note: number[] = []
    // In turns, so that a busy machine slows both alike
    for (let round = 0; round < 3; round++) {
      bare.push(...(await typeInBare()))
      note.push(...(await typeInNote()))
    }
    // Compares the slow end of typing: 12 ms against 10 ms would read 1.20 times, within the limit
    // of 1.5.
    const ratio = percentile(note, 0.95) / percentile(bare, 0.95)
    const [bareTask, noteTask] = [await streamBare(), await streamNote()]
    return [
      timesRow('key to paint, bare Tiptap', bare),
      timesRow('key to paint, the note', note, 16),
      {
        what: 'the note against bare Tiptap',
        measured: `${ratio.toFixed(2)} times`,
        target: atMost(1.5, 'times', ratio),
      },
      { what: `longest task of ${EVENTS} events, bare Tiptap`, measured: describeLongestTask(bareTask) },
      {
        what: `longest task of ${EVENTS} events, the note`,
        measured: describeLongestTask(noteTask),
        target: under(50, 'ms', noteTask),
      },
    ]
  },
}

export default bench
