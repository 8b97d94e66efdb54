/*
 * Mounts a view for a test, waits for its note to become editable and feeds sections into its run.
 * The two waiting helpers take the served note, which names the document and holds its runs.
 */
import { act, cleanup, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { onTestFinished } from 'vitest'
import { renderPage } from '@/core/stand-ins.testing'
import { getOpenEditor } from '@/features/note'
import type { serveNote } from '@/features/note/documents/documents.testing'

type ServedNote = ReturnType<typeof serveNote>

export function renderView(view: ReactNode) {
  onTestFinished(cleanup)
  return renderPage(view)
}

export async function editableEditor({ documentId }: ServedNote) {
  const editor = await waitFor(() => {
    const handle = getOpenEditor('s1', documentId)
    if (!handle?.isEditable()) throw new Error('The note is not editable yet')
    return handle.getEditor()!
  })
  // Flushes updates still pending once the note is editable, before the test touches the editor.
  await act(async () => {})
  return editor
}

/** Waits for the run's request, and sends narrative sections with these texts. */
export async function streamSections(note: ServedNote, ...texts: string[]): Promise<void> {
  // waitFor retries on a throw, not on a falsy value: reading a property of the last run throws
  // until there is one.
  await waitFor(() => note.server.runs.at(-1)!.desiredSize)
  const sections = texts.map((markdown, order) => ({
    key: `k${order}`,
    display_name: `Part ${order}`,
    kind: 'NARRATIVE',
    order,
    payload: { markdown },
  }))
  note.emit(
    { type: 'RUN_STARTED' },
    { type: 'STATE_SNAPSHOT', snapshot: { document_id: note.documentId, sections } },
  )
}
