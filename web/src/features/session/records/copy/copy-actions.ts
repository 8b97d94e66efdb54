// Each action performs a copy, reports the outcome and opens the target, unless the doctor has gone to another tab. It
// resolves to whether the target now has the content.
import type { JSONContent } from '@tiptap/core'
import { tellDoctor } from '@/core/messages'
import { isOnlyAnotherSessionOnScreen, sessionOf, useAppStore, type SessionUiState } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { getOpenEditor } from '@/features/note'
import { cellText } from '@/features/note/blocks'
import { createNoteDocument, deleteNoteDocument } from '@/features/note/documents'
import { insertBeforeLabResultTable } from '@/features/note/sections'
import { ensureContextDocument, isBeingCreated, whenCreated } from '@/features/recording/engine'
import { inContextOrder } from '../../context/context-order'
import { withPatientLocked } from '../../patient-lock'
import { mergeCopiedSections, type Copy, type CopyMergeResult, type CopyPosition } from '../merge/merge-copy'
import { normalised, textOf } from '../merge/nodes'
import { leavesUnchanged, mergeIntoDocument, type CopyOutcome } from './merge-into-document'
import { enrichLabUnits } from './prepare-copy'

const NOTHING_TO_COPY = 'Nothing to copy: the selected sections are empty'

const NOTE_MESSAGES: Record<CopyOutcome, string> = {
  copied: 'Copied to note',
  partly: 'Copied to note, except for entries that it has with other details',
  conflict: 'Already in this note with a different reading. Review the conflict',
  different: 'Nothing was changed. Already in this note with other details',
  present: 'Already in this note',
  empty: NOTHING_TO_COPY,
  failed: 'Could not copy to note. Please try again.',
}

const CONTEXT_MESSAGES: Record<CopyOutcome, string> = {
  copied: 'Added to context',
  partly: 'Added to context, except for entries that it has with other details',
  conflict: 'Already in context with a different reading — review the conflict',
  different: 'Nothing was changed. Already in context with other details',
  present: 'Already in context',
  empty: NOTHING_TO_COPY,
  failed: 'Could not add to context. Please try again.',
}

const KINDS = {
  copied: 'success',
  partly: 'warning',
  conflict: 'warning',
  different: 'warning',
  present: 'info',
  empty: 'info',
  failed: 'error',
} as const

interface Target {
  sessionId: string
  /** Merges, and keeps the names for the message. */
  merge: typeof mergeCopiedSections
  openTab: (tab: string, marks?: Partial<SessionUiState>) => void
}

/** It holds the patient lock, so that nothing of this patient arrives in the next one's session. */
async function report(
  openSessionId: string,
  messages: Record<CopyOutcome, string>,
  work: (target: Target) => Promise<CopyOutcome>,
): Promise<boolean> {
  const openedFrom = selectedTab(openSessionId)
  let differing: string[] = []
  const merge: Target['merge'] = (...copied) => {
    const result = mergeCopiedSections(...copied)
    differing = result.differing ?? []
    return result
  }
  async function carryOut(): Promise<CopyOutcome> {
    // Without a wait where there is none, so that no removal of the patient can come first.
    const sessionId = isBeingCreated(openSessionId) ? await whenCreated(openSessionId) : openSessionId
    if (!sessionId) return 'failed'
    const openTab: Target['openTab'] = (selected_tab, marks) =>
      useAppStore.getState().setSessionV2Ui(sessionId, {
        ...marks,
        ...(selectedTab(sessionId) === openedFrom && { selected_tab }),
      })
    return (await withPatientLocked(sessionId, () => work({ sessionId, merge, openTab }))) ?? 'failed'
  }
  const outcome = await carryOut().catch((error: unknown): CopyOutcome => {
    telemetry.error(error, { domain: 'patient', extra: { action: 'copy_from_records' } })
    return 'failed'
  })
  // Such as "Telmisartan (stopped)", which the note still has as active
  const leftOut = outcome === 'failed' ? [] : [...new Set(differing)].filter(Boolean)
  const isAway = () => isOnlyAnotherSessionOnScreen(openSessionId)
  tellDoctor({
    sessionId: openSessionId,
    kind: KINDS[outcome],
    text: messages[outcome],
    // Nothing in the note shows what it does not have
    needsDoctor: outcome === 'failed' || leftOut.length > 0,
    ...(leftOut.length > 0 && {
      details: `Not copied: ${leftOut.join(', ')}`,
      // It must not stay over the next patient's note
      ...(!isAway() && { isOver: isAway }),
    }),
  })
  return hasArrived(outcome)
}

const selectedTab = (sessionId: string) => sessionOf(sessionId)?.ui.selected_tab

const hasArrived = (outcome: CopyOutcome) => outcome !== 'failed' && outcome !== 'empty'

async function withUnits(copy: Copy): Promise<Copy> {
  if (copy.kind !== 'readings') return copy
  const userOid = useAppStore.getState().loggedInUserDetails?.oid
  return { ...copy, readings: await enrichLabUnits(copy.readings, userOid) }
}

async function mergeIntoNote(target: Target, documentId: string, given: Copy, position: CopyPosition) {
  const { sessionId, openTab } = target
  const copy = await withUnits(given)
  const merge = (existing: JSONContent[]) => target.merge(existing, copy, position)
  const { outcome, isShown } = await mergeIntoDocument({ sessionId, documentId, position, merge })
  if (hasArrived(outcome) && !(isShown && selectedTab(sessionId) === documentId))
    openTab(documentId, {
      ...(!isShown && !leavesUnchanged(outcome) && { pending_reload_doc_id: documentId }),
      pending_paste_scroll_doc_id: documentId,
      pending_paste_scroll_position: position,
    })
  return outcome
}

export const copyToNote = (
  openSessionId: string,
  documentId: string,
  copy: Copy,
  position: CopyPosition = 'bottom',
) => report(openSessionId, NOTE_MESSAGES, (target) => mergeIntoNote(target, documentId, copy, position))

export const copyToNewNote = (openSessionId: string, copy: Copy) =>
  report(openSessionId, NOTE_MESSAGES, async (target) => {
    const { sessionId } = target
    const documentId = (await createNoteDocument(sessionId, 'Notes', 'notes'))?.document_id
    if (!documentId) return 'failed'
    const outcome = await mergeIntoNote(target, documentId, copy, 'bottom').catch(() => 'failed' as const)
    // Each retry would leave another empty note. One that the doctor has opened may hold what they typed.
    if (!hasArrived(outcome) && !getOpenEditor(sessionId, documentId))
      await deleteNoteDocument(sessionId, documentId)
    return outcome
  })

/** Tells the model that writes the notes not to rephrase the readings. */
const VERBATIM_HINT = 'Preserve these values verbatim'

function mergeWithHint(merge: Target['merge'], existing: JSONContent[], copy: Copy): CopyMergeResult {
  const hasHint = normalised(textOf({ content: existing })).includes(normalised(VERBATIM_HINT))
  if (copy.kind !== 'readings' || hasHint) return merge(existing, copy)
  const hint = { type: 'paragraph', content: [{ type: 'text', text: VERBATIM_HINT }] }
  const result = merge(insertBeforeLabResultTable(existing, hint), copy)
  return { ...result, block: `${VERBATIM_HINT}\n\n${result.block}` }
}

/** Their rows have dates of their own. */
const DATED_KINDS: unknown[] = ['VITAL_TABLE', 'LAB_RESULTS']

/** Without the day, the notes would take the complaints of an earlier visit for today's. */
function withDayInTitles(copy: Copy): Copy {
  if (copy.kind !== 'sections' || !copy.day) return copy
  const sectionBlocks = copy.sectionBlocks.map((section) => {
    if (DATED_KINDS.includes(section.attrs?.kind)) return section
    const displayName = `${cellText(section.attrs?.displayName)} (${copy.day})`.trim()
    return { ...section, attrs: { ...section.attrs, displayName } }
  })
  return { ...copy, sectionBlocks }
}

export const addToContext = (openSessionId: string, given: Copy) =>
  report(openSessionId, CONTEXT_MESSAGES, async ({ sessionId, merge: mergeCopy, openTab }) => {
    // From the start, so that a context that is opened meanwhile waits for the copy. It would be saved over it.
    const outcome = await inContextOrder(sessionId, async (): Promise<CopyOutcome> => {
      const copy = withDayInTitles(await withUnits(given))
      const merge = (existing: JSONContent[]) => mergeWithHint(mergeCopy, existing, copy)
      const documentId = await ensureContextDocument(sessionId)
      if (!documentId) return 'failed'
      return (await mergeIntoDocument({ sessionId, documentId, position: 'bottom', merge })).outcome
    })
    if (hasArrived(outcome)) openTab('context')
    return outcome
  })
