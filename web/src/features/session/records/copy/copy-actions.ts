// Each action performs a copy, reports the outcome and opens the target. It resolves to whether the target
// now has the content.
import type { JSONContent } from '@tiptap/core'
import { namePatientIfElsewhere, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { toast } from '@/core/ui'
import { createNoteDocument } from '@/features/note/documents'
import { insertBeforeLabResultTable } from '@/features/note/sections'
import { ensureContextDocument, whenCreated } from '@/features/recording/engine'
import { inContextOrder } from '../../context/context-order'
import { mergeCopiedSections, type Copy, type CopyMergeResult, type CopyPosition } from '../merge/merge-copy'
import { normalised, textOf } from '../merge/nodes'
import { mergeIntoDocument, type CopyOutcome } from './merge-into-document'
import { enrichLabUnits } from './prepare-copy'

const NOTHING_TO_COPY = 'Nothing to copy: the selected sections are empty'

const NOTE_MESSAGES: Record<CopyOutcome, string> = {
  copied: 'Copied to note',
  conflict: 'Already in this note with a different reading. Review the conflict',
  present: 'Already in this note',
  empty: NOTHING_TO_COPY,
  failed: 'Could not copy to note. Please try again.',
}

const CONTEXT_MESSAGES: Record<CopyOutcome, string> = {
  copied: 'Added to context',
  conflict: 'Already in context with a different reading — review the conflict',
  present: 'Already in context',
  empty: NOTHING_TO_COPY,
  failed: 'Could not add to context. Please try again.',
}

const TOASTS = {
  copied: toast.success,
  conflict: toast.warning,
  present: toast.info,
  empty: toast.info,
  failed: toast.error,
}

async function report(
  sessionId: string,
  messages: Record<CopyOutcome, string>,
  work: () => Promise<CopyOutcome>,
): Promise<boolean> {
  const outcome = await work().catch((error: unknown): CopyOutcome => {
    telemetry.error(error, { domain: 'patient', extra: { action: 'copy_from_records' } })
    return 'failed'
  })
  TOASTS[outcome](namePatientIfElsewhere(sessionId, messages[outcome]))
  return hasArrived(outcome)
}

const hasArrived = (outcome: CopyOutcome) => outcome !== 'failed' && outcome !== 'empty'

async function withUnits(copy: Copy): Promise<Copy> {
  if (copy.kind !== 'readings') return copy
  const userOid = useAppStore.getState().loggedInUserDetails?.oid
  return { ...copy, readings: await enrichLabUnits(copy.readings, userOid) }
}

async function mergeIntoNote(sessionId: string, documentId: string, given: Copy, position: CopyPosition) {
  const copy = await withUnits(given)
  const merge = (existing: JSONContent[]) => mergeCopiedSections(existing, copy, position)
  const outcome = await mergeIntoDocument({ sessionId, documentId, position, merge })
  if (hasArrived(outcome))
    useAppStore.getState().setSessionV2Ui(sessionId, {
      ...(outcome !== 'present' && { pending_reload_doc_id: documentId }),
      pending_paste_scroll_doc_id: documentId,
      pending_paste_scroll_position: position,
      selected_tab: documentId,
    })
  return outcome
}

export const copyToNote = (
  sessionId: string,
  documentId: string,
  copy: Copy,
  position: CopyPosition = 'bottom',
) => report(sessionId, NOTE_MESSAGES, () => mergeIntoNote(sessionId, documentId, copy, position))

export const copyToNewNote = (openSessionId: string, copy: Copy) =>
  report(openSessionId, NOTE_MESSAGES, async () => {
    const sessionId = await whenCreated(openSessionId)
    const note = sessionId && (await createNoteDocument(sessionId, 'Notes', 'notes'))
    return note ? mergeIntoNote(sessionId, note.document_id, copy, 'bottom') : 'failed'
  })

/** Tells the model that writes the notes not to rephrase the readings. */
const VERBATIM_HINT = 'Preserve these values verbatim'

function mergeWithHint(existing: JSONContent[], copy: Copy): CopyMergeResult {
  const hasHint = normalised(textOf({ content: existing })).includes(normalised(VERBATIM_HINT))
  if (copy.kind !== 'readings' || hasHint) return mergeCopiedSections(existing, copy)
  const hint = { type: 'paragraph', content: [{ type: 'text', text: VERBATIM_HINT }] }
  const result = mergeCopiedSections(insertBeforeLabResultTable(existing, hint), copy)
  return { ...result, block: `${VERBATIM_HINT}\n\n${result.block}` }
}

export const addToContext = (openSessionId: string, given: Copy) =>
  report(openSessionId, CONTEXT_MESSAGES, async () => {
    const [sessionId, copy] = await Promise.all([whenCreated(openSessionId), withUnits(given)])
    if (!sessionId) return 'failed'
    const merge = (existing: JSONContent[]) => mergeWithHint(existing, copy)
    const outcome = await inContextOrder(sessionId, async (): Promise<CopyOutcome> => {
      const documentId = await ensureContextDocument(sessionId)
      return documentId ? mergeIntoDocument({ sessionId, documentId, position: 'bottom', merge }) : 'failed'
    })
    if (hasArrived(outcome)) useAppStore.getState().setSessionV2Ui(sessionId, { selected_tab: 'context' })
    return outcome
  })
