/*
 * Compares typing in a medication table that is alone with typing in the last of 60, and counts
 * the editor transactions that a column resize causes. Each opening mounts a fresh editor and
 * resolves with its page, the editor, the time it took and a `close`. The single table is closed
 * before the 60 open, and those serve both the typing and the resize after it.
 */
import '@/core/ui/theme/theme.css'
import type { Editor } from '@tiptap/core'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { sleep } from '@common/sleep.ts'
import { buildNoteEditorExtensions, TiptapWysiwygEditor } from '@/features/editor'
import { sectionsToDocument, type NoteSection } from '@/features/note/sections'
import type { Bench } from './bench'
import { exactly } from './targets'
import { afterPaint, nextFrame, timeRow, timeTyping, timesRow } from './timing'

const ROWS = 10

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
  // The document and the extensions are built above, so their cost stays out of `openMs`.
  const start = performance.now()
  const editor = await new Promise<Editor>((onEditorReady) =>
    root.render(createElement(TiptapWysiwygEditor, { ...props, onEditorReady })),
  )
  // A ready editor does not end the timing: for 60 tables, 600 rows must be in the page, and then
  // painted.
  while (page.querySelectorAll('.medication-row').length < count * ROWS) await nextFrame()
  await afterPaint()
  const close = () => {
    root.unmount()
    page.remove()
  }
  return { page, editor, close, openMs: performance.now() - start }
}

async function typeInLastCell(page: HTMLElement): Promise<number[]> {
  // The editor takes the focus away shortly after it starts
  await sleep(200)
  const cell = [...page.querySelectorAll<HTMLElement>('[data-col-key="notes"] textarea')].at(-1)!
  cell.focus()
  const text = 'Take with a glass of water after meals, and stop when the fever has gone. '.repeat(2)
  const times = await timeTyping(text)
  // Letters that went elsewhere would still yield times, so the run fails instead.
  if (cell.textContent !== text) throw new Error('The letters did not reach the cell')
  return times
}

async function transactionsWhileResizing(page: HTMLElement, editor: Editor): Promise<number> {
  let count = 0
  editor.on('transaction', () => count++)
  const handle = [...page.querySelectorAll('[data-col-resize-handle]')].at(-1)!
  handle.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientX: 500 }))
  // One move per frame, from 501 to 559, makes 59, and the release at 560 is the sixtieth step. A
  // transaction for each would give about 60, where the target is 1.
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
    // Otherwise its editor would still be mounted while the 60 tables are measured.
    one.close()
    const many = await openTables(60)
    const amongMany = await typeInLastCell(many.page)
    const transactions = await transactionsWhileResizing(many.page, many.editor)
    return [
      timesRow('a letter in a cell, 1 table', alone),
      timesRow('a letter in the last of 60 tables', amongMany, 16),
      timeRow('opening 60 tables', many.openMs),
      {
        what: 'transactions in a resize of 60 frames',
        measured: String(transactions),
        target: exactly(1, '', transactions),
      },
    ]
  },
}

export default bench
