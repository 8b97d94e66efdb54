import type { Editor } from '@tiptap/core'
import { sleep } from '@common/sleep.ts'
import { pointerRest } from '@/core/input'
import { useAppStore } from '@/core/store'
import { fixedTabForDocument, getOpenEditor } from '@/features/note'
import { NoteToolError } from '../suggestions'
import { isBeingGenerated, noteDocumentOf, openEditorOf, selectedTabOf } from './session-lookups'

const EDITOR_WAIT_MS = 5000
const POLL_MS = 100

/** The note that an edit is meant for. Switches the doctor's screen to it, and waits for its editor. */
export async function resolveTargetNote(
  sessionId: string,
  requestedId: string | undefined,
  signal: AbortSignal,
): Promise<{ editor: Editor; documentId: string }> {
  const documentId = requestedId || selectedTabOf(sessionId)
  const data = { document_id: documentId }
  if (!documentId)
    throw new NoteToolError('no_active_document', 'No note is open. Pass a document_id from read_note.')

  const tab = fixedTabForDocument(sessionId, documentId)
  if (tab) {
    const message = `${tab.name} can be read but not changed by Ask AI. Ask the doctor to change it, or suggest the change in a note.`
    throw new NoteToolError('read_only', message, { document_id: tab.id })
  }
  const busy = new NoteToolError(
    'note_busy',
    'The note is still being generated. Try again in a moment.',
    data,
  )
  if (isBeingGenerated(documentId)) throw busy
  if (!noteDocumentOf(sessionId, documentId) && !getOpenEditor(sessionId, documentId)) {
    const message = 'The open tab is not a note. Pass a document_id from the notes list in read_note.'
    throw new NoteToolError('no_active_document', message, data)
  }
  // Also before the tab changes: a press on "Review & publish" is meant for the note on screen
  await pointerRest()
  // The note also loads if its tab doesn't open, since the caret is in a field of the open one
  if (documentId !== selectedTabOf(sessionId) && !signal.aborted)
    useAppStore.getState().setSessionV2Ui(sessionId, { selected_tab: documentId })

  const deadline = Date.now() + EDITOR_WAIT_MS
  while (!openEditorOf(sessionId, documentId) && !signal.aborted && Date.now() < deadline)
    await sleep(POLL_MS, signal).catch(() => {})

  const editor = openEditorOf(sessionId, documentId)
  if (!editor) {
    const message = 'That note is not open in the editor. Pass a document_id of a note from read_note.'
    throw new NoteToolError('no_active_document', message, data)
  }
  if (!editor.isEditable || !getOpenEditor(sessionId, documentId)?.isEditable()) throw busy
  return { editor, documentId }
}
