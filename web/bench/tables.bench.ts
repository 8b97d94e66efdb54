import '@/core/ui/theme/theme.css'
import type { Editor } from '@tiptap/core'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { buildNoteEditorExtensions, TiptapWysiwygEditor } from '@/features/editor'
import { sectionsToDocument, type NoteSection } from '@/features/note/sections'
import type { Bench } from './bench'

const ROWS = 10

/** Resolves in the task after the next frame was painted. */
const afterPaint = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

const row = {
  drug_name: 'Paracetamol 650 mg Tablet',
  dosage: '1 tablet',
  frequency: '1-0-1',
  duration: '5 days',
}

async function openTables(count: number) {
  const sections = Array.from({ length: count }, (_, order): NoteSection => ({
    key: `table-${order}`,
    display_name: `Table ${order}`,
    kind: 'MEDICATION_TABLE',
    order,
    status: { state: 'ready', error: null },
    edited_by_user: false,
    payload: { rows: Array.from({ length: ROWS }, () => row) },
  }))
  const page = document.body.appendChild(document.createElement('div'))
  page.style.cssText = 'position: fixed; inset: 0; overflow-y: auto'
  const root = createRoot(page)
  const props = {
    initialJSON: sectionsToDocument({ sections }),
    customExtensions: buildNoteEditorExtensions(),
    onChange() {},
  }
  const start = performance.now()
  const editor = await new Promise<Editor>((onEditorReady) =>
    root.render(createElement(TiptapWysiwygEditor, { ...props, onEditorReady })),
  )
  while (page.querySelectorAll('.medication-row').length < count * ROWS) await nextFrame()
  await afterPaint()
  const close = () => {
    root.unmount()
    page.remove()
  }
  return { page, editor, close, openMs: performance.now() - start }
}

/** From each letter until it is painted. The letter comes at the start of a frame, so no time is spent waiting. */
async function typeInLastCell(page: HTMLElement): Promise<string> {
  // The editor takes the focus away shortly after it starts
  await new Promise((resolve) => setTimeout(resolve, 200))
  const cell = [...page.querySelectorAll<HTMLElement>('[data-col-key="notes"] textarea')].at(-1)!
  cell.focus()
  const times: number[] = []
  const text = 'Take with a glass of water after meals, and stop when the fever has gone. '.repeat(2)
  for (const letter of text) {
    await nextFrame()
    const start = performance.now()
    document.execCommand('insertText', false, letter)
    await new Promise((resolve) => setTimeout(resolve))
    times.push(performance.now() - start)
  }
  if (cell.textContent !== text) throw new Error('The letters did not reach the cell')
  times.sort((a, b) => a - b)
  const at = (share: number) => times[Math.floor(times.length * share)]!.toFixed(1)
  return `median ${at(0.5)} ms, 95th percentile ${at(0.95)} ms`
}

async function transactionsWhileResizing(page: HTMLElement, editor: Editor): Promise<number> {
  let count = 0
  editor.on('transaction', () => count++)
  const handle = [...page.querySelectorAll('[data-col-resize-handle]')].at(-1)!
  handle.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientX: 500 }))
  for (let clientX = 501; clientX < 560; clientX++) {
    window.dispatchEvent(new PointerEvent('pointermove', { clientX }))
    await nextFrame()
  }
  window.dispatchEvent(new PointerEvent('pointerup', { clientX: 560 }))
  return count
}

const bench: Bench = {
  title: `Medication tables of ${ROWS} rows each`,
  async run() {
    const one = await openTables(1)
    const alone = await typeInLastCell(one.page)
    one.close()
    const many = await openTables(60)
    return [
      { what: 'a letter in a cell, 1 table', measured: alone },
      {
        what: 'a letter in the last of 60 tables',
        measured: await typeInLastCell(many.page),
        target: 'under 16 ms',
      },
      { what: 'opening 60 tables', measured: `${many.openMs.toFixed(0)} ms` },
      {
        what: 'transactions in a resize of 60 frames',
        measured: String(await transactionsWhileResizing(many.page, many.editor)),
        target: '1',
      },
    ]
  },
}

export default bench
