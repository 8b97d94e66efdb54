import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { tellDoctor } from '@/core/messages'
import { sessionOf, useAppStore } from '@/core/store'
import { comparableContent } from '../../sections'
import { createNoteDocument } from '../create-note'
import { fetchDocument, knownVersions } from '../document-json'
import { sessionDocumentOf } from '../document-record'
import { discardUnsavedContent, unsavedRequestOf, type DocumentSaveRequest } from './unsaved-requests'

/** Queues a save of the separate note. */
type SaveNote = (request: DocumentSaveRequest) => Promise<boolean>

/** By outdated version, the note that took what was written into it. */
const separateNotes = new WeakMap<object, string>()

/**
 * For text that waited while this computer slept or had no network. If another one has changed the note meanwhile, the
 * newer text stays. Resolves to undefined if nobody has, and the text can be saved as usual.
 */
export async function saveBesideNewer(
  request: DocumentSaveRequest & { json: JSONContent },
  save: SaveNote,
): Promise<boolean | undefined> {
  const { sessionId, documentId, json, ifOutdated } = request
  const outdated = knownVersions.get(documentId)
  const { tiptapJson: stored, failed } = await fetchDocument(sessionId, documentId)
  if (failed) return false
  if (!outdated || !isRecord(stored)) return undefined
  const newest = comparableContent(stored)
  if ([json, ...outdated.candidates].some((version) => comparableContent(version) === newest))
    return undefined
  if (ifOutdated === 'separate' && !(await saveSeparately(request, outdated, save))) return false
  // Otherwise more was typed meanwhile, which goes the same way
  if (unsavedRequestOf(documentId)?.json === json) {
    discardUnsavedContent(documentId)
    useAppStore.getState().setSessionV2Ui(sessionId, { pending_reload_doc_id: documentId })
  }
  return true
}

async function saveSeparately(
  { sessionId, documentId, json, markdown }: DocumentSaveRequest,
  outdated: object,
  save: SaveNote,
): Promise<boolean> {
  const name = `${sessionDocumentOf(sessionOf(sessionId), documentId)?.document_name || 'Note'} (earlier)`
  const separateId =
    separateNotes.get(outdated) ?? (await createNoteDocument(sessionId, name, 'notes'))?.document_id
  if (!separateId) return false
  separateNotes.set(outdated, separateId)
  // After a failed write the queue keeps the content
  await save({ sessionId, documentId: separateId, json, markdown })
  tellDoctor({
    sessionId,
    kind: 'warning',
    text: 'This note was changed on another computer.',
    details: `The text from this computer is now in "${name}".`,
    needsDoctor: true,
    id: `earlier-${separateId}`,
  })
  return true
}
