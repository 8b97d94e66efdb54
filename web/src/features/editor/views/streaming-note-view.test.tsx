/*
 * Drives the streaming view against a fake note server: the tests emit run events, wait for the
 * editor to become editable, type into it and compare what was stored. They cover the normal run,
 * reopening, a stream that closes early, and a failed run that is resumed. The last test needs no
 * view and checks directly how table presentation is carried from one converted section to the
 * next.
 */
import { act, fireEvent, screen, waitFor } from '@testing-library/react'
import type { JSONContent } from '@tiptap/core'
import { expect, it, vi } from 'vitest'
import { getOpenEditor } from '@/features/note'
import { documentSaveQueue } from '@/features/note/documents'
import { serveNote, textDocument } from '@/features/note/documents/documents.testing'
import { StreamingNoteView } from '..'
import { sectionOf } from '../blocks/blocks.testing'
import { leave, typeAtEnd } from '../editor.testing'
import { carryStreamPresentation } from './carry-stream-presentation'
import { editableEditor, renderView, streamSections } from './views.testing'

// Makes waits through this module resolve at once, while its other exports stay real.
vi.mock('@common/sleep.ts', async (load) => ({ ...(await load<object>()), sleep: async () => {} }))

/**
 * The element is returned along with the rendered page so that a test can unmount it and render it
 * again under the same stream key, which is what reopening means here.
 */
function openStream() {
  const note = serveNote()
  const streamKey = `stream:soap:${note.documentId}`
  const reports = { onFinished: vi.fn(), onDocumentId: vi.fn() }
  const view = <StreamingNoteView sessionId="s1" templateId="soap" streamKey={streamKey} {...reports} />
  return { ...note, ...reports, streamKey, view, page: renderView(view) }
}

it('shows the note as it grows, read-only, and then lets the doctor edit it', async () => {
  const note = openStream()
  await streamSections(note, 'Cough')
  const firstText = await screen.findByText('Cough')
  await streamSections(note, 'Cough', 'Fever')
  note.emit({ type: 'TEXT_MESSAGE_CONTENT', message_id: 'm', delta: '<b>Working</b>' })
  await screen.findByText('Fever')
  await screen.findByText('<b>Working</b>')
  // The paragraph found before the second section arrived must still be in the page: growing the
  // note may not rebuild what is already there. Until the run ends the editor is read-only and has
  // no toolbar.
  expect([
    firstText.isConnected,
    getOpenEditor('s1', note.documentId)!.isEditable(),
    screen.queryByRole('toolbar'),
  ]).toEqual([true, false, null])

  note.emit(
    { type: 'STATE_DELTA', delta: [{ op: 'add', path: '/omitted_sections/-', value: 'Vitals' }] },
    { type: 'RUN_FINISHED' },
  )
  const editor = await editableEditor(note)
  // Streamed text must not be undoable, or the doctor's first undo would remove the generated
  // note. Finishing the run accounts for a single JSON write.
  expect([editor.can().undo(), note.jsonWrites()]).toEqual([false, 1])
  expect(screen.getByText('Skipped (no transcript signal): Vitals')).toBeTruthy()
  expect(note.onDocumentId).toHaveBeenCalledExactlyOnceWith(note.documentId)
  expect(note.onFinished).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ success: true, documentId: note.documentId }),
  )

  await typeAtEnd(editor, 'Edited')
  await leave(editor)
  await waitFor(() => expect(note.saveStatus(note.streamKey)).toBe('synced'))
  expect(note.storedMarkdown()).toMatch(/Fever\n\nEdited$/)
})

it('reopens a finished note with the latest text, whoever wrote it', async () => {
  const note = openStream()
  await streamSections(note, 'Cough')
  note.emit({ type: 'RUN_FINISHED' })
  await typeAtEnd(await editableEditor(note), 'Edited')
  note.page.unmount()
  const second = renderView(note.view)
  // The text comes from the stream's kept content including the edit; `textContent` joins blocks
  // without a separator, hence 'CoughEdited'.
  expect((await editableEditor(note)).state.doc.textContent).toBe('CoughEdited')
  second.unmount()
  await act(() =>
    documentSaveQueue({
      sessionId: 's1',
      documentId: note.documentId,
      json: textDocument('Merged'),
      markdown: 'Merged',
    }),
  )
  // The save above went past the view, so the page's copy is now outdated and the third rendering
  // has to show 'Merged'.
  renderView(note.view)
  expect((await editableEditor(note)).getText()).toBe('Merged')
})

it('shows and saves the server’s copy when the stream breaks half-way', async () => {
  const note = openStream()
  await streamSections(note, 'Half')
  // The server's copy is set before the connection closes, because the close is what makes the
  // view read it.
  note.server.json = textDocument('The whole note')
  note.server.runs[0]!.close()
  const editor = await editableEditor(note)
  await typeAtEnd(editor, '.')
  await leave(editor)
  await waitFor(() => expect(note.storedMarkdown()).toBe('The whole note.'))
})

it('saves nothing of a failed run, and resumes it for the same document', async () => {
  const note = openStream()
  await streamSections(note, 'Half')
  note.emit({ type: 'RUN_ERROR', message: 'Failed to fetch' })
  await screen.findByText(/^Connection interrupted/)
  expect(note.onFinished).toHaveBeenCalledExactlyOnceWith({ success: false, documentId: note.documentId })
  // Saving explicitly while the failed note is on screen must write nothing either; the empty
  // `updates` at the end proves it.
  await getOpenEditor('s1', note.documentId)!.save()
  const fetch = vi.spyOn(globalThis, 'fetch')
  fireEvent.click(screen.getByRole('button', { name: 'Resume generation' }))
  await screen.findByText('Note is generating')
  // The resumed request must name the same document, so that no second note is created.
  expect(fetch.mock.lastCall![0]).toMatch(`?document_id=${note.documentId}`)
  expect(note.server.updates).toEqual([])
})

it("carries a lab table's layout into the next conversion, and erases nothing new", () => {
  const labs = (rows: object[], headers: object[] = []) => sectionOf('LAB_RESULTS', { headers, rows })
  const live = labs([{ test_name: 'CRP' }, { test_name: 'Hb', nalvoId: 'n' }, { test_name: 'hb' }])
  const table = (section: JSONContent) => section.content![0]!
  Object.assign(table(live).attrs!, { columnOrder: ['value'], columns: [] })
  // Each live row is marked with its own index, which shows below where a carried value came from:
  // CRP has [0], the Hb with an id [1], and hb [2].
  table(live).content!.forEach((row, index) => (row.attrs!.trend = [index]))

  const fresh = labs(
    [{ test_name: ' crp' }, { test_name: 'Hb' }, { test_name: 'Hb', nalvoId: 'n' }],
    [{ key: 'method' }],
  )
  const carried = table(carryStreamPresentation(live, fresh))
  expect(carried.attrs).toMatchObject({ columnOrder: ['value'], columns: [{ key: 'method' }] })
  // ' crp' finds 'CRP' despite case and space and gets [0]. The Hb with id 'n' gets [1] by its id,
  // although its position changed. The Hb without an id gets nothing, even though live rows share
  // its name. Likewise, the empty live `columns` must not erase the new 'method' column.
  expect(carried.content!.map(({ attrs }): unknown => attrs!.trend)).toEqual([[0], undefined, [1]])
})
