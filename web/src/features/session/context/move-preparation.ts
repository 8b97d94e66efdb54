import { tellDoctor } from '@/core/messages'
import { hasBeenPublished, sessionOf, useAppStore } from '@/core/store'
import { awaitDocumentSaves, readDocumentMarkdown, unsavedRequestOf } from '@/features/note/documents'
import { findContextDocument, loadSessionDetails, removeRenewed } from '@/features/recording/engine'
import { copyNoteIntoSession } from '../add-note/copy-note'
import { moveToOwnAppointment } from '../patient/own-appointment'
import { copyContextLinks } from './context-links'
import { inContextOrder } from './context-order'
import { prependToContext } from './prepend-to-context'

/** Takes the context and the notes of a session that was prepared on an earlier day into the one that replaces it. */
export async function movePreparation(from: string, to: string): Promise<void> {
  const newPatient = sessionOf(to)?.patient_details?.oid
  if (newPatient) void moveToOwnAppointment(to, newPatient, true)
  // An open editor would save what is typed there over the context that arrives
  const showLoading = (context_summary_loading: boolean) =>
    useAppStore.getState().setSessionV2Ui(to, { context_summary_loading })
  showLoading(true)
  // Another computer may have added to them since
  const isKnown = (await loadSessionDetails(from).catch(() => null)) !== null
  const notes = sessionOf(from)?.documents ?? []
  // A published note belongs to the earlier visit.
  const unpublished = notes.filter((note) => !hasBeenPublished(note))
  const patient = sessionOf(from)?.patient_details
  const isSamePatient = () => sessionOf(to)?.patient_details?.oid === patient?.oid
  const isContextMoved = await copyContext(from, to)
    // Retried once: notes without the context may lack an allergy
    .then((isMoved) => isMoved || (isSamePatient() && copyContext(from, to)))
    .finally(() => showLoading(false))
  const moved = [isContextMoved, await copyContextLinks(from, to)]
  for (const note of unpublished) {
    await awaitDocumentSaves(note.document_id)
    moved.push((await copyNoteIntoSession(to, from, note)) !== null)
  }
  if (moved.includes(false))
    tellDoctor({
      id: `not-moved-${from}`,
      sessionId: to,
      kind: 'warning',
      needsDoctor: true,
      text: 'Some of what you had prepared could not be moved.',
      details: 'You find it under "Sessions", on the day on which you prepared it.',
    })
  // Notes may be all that there is of a visit that was not recorded
  else if (isKnown && notes.length === 0) await removeRenewed(from)
}

async function copyContext(from: string, to: string): Promise<boolean> {
  const markdown = await readContext(from)
  if (markdown === null) return false
  return !markdown.trim() || prependToContext(to, markdown)
}

/** Null if it can't be read. */
async function readContext(sessionId: string): Promise<string | null> {
  // What was just typed is being saved.
  await inContextOrder(sessionId, async () => {})
  const document = findContextDocument(sessionId)
  if (!document) return ''
  const { document_id, get_url } = document
  await awaitDocumentSaves(document_id)
  return (
    unsavedRequestOf(document_id)?.markdown ?? (await readDocumentMarkdown(sessionId, document_id, get_url))
  )
}
