/*
 * Holds a requested copy in a small store until a target is chosen, and hands the requester a
 * promise for the outcome. The three copy callbacks turn text, vital rows or sections into a
 * `Copy` and end in `request`, which stores it with the selectable notes and the promise's
 * resolver. From there either `carryOut` runs the chosen action or `close` gives up, and both end
 * in `finish`, which resolves the promise and resets the store.
 */
import type { JSONContent } from '@tiptap/core'
import { createStore } from 'zustand'
import { sessionOf, useAppStore, type SessionDocument } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { toast } from '@/core/ui'
import { documentHasActiveRun } from '@/features/note'
import { sectionToBlock } from '@/features/note/sections'
import type { CopyAnchor, CopiedVitalRow } from '@/features/records/kit'
import type { PrescriptionSection } from '@/features/records/view'
import { forAnotherSession, unlessToday } from '../../for-another-session'
import { textCopy, type Copy } from '../merge/merge-copy'
import { toCopiedSection, toLabResultInput } from './prepare-copy'

/** A copy that waits for the doctor to choose its target. */
export interface PendingCopy {
  copy: Copy
  /** The notes to choose from. */
  notes: SessionDocument[]
  anchor: CopyAnchor | undefined
  /**
   * Resolves the promise that `request` returned, so dropping a pending copy without calling it
   * would leave the requester waiting.
   */
  settle: (isCopied: boolean) => void
}

const sayInProgress = () => toast.info('A copy is already in progress')

/**
 * One copy at a time: requested by the records view, pending while the menu is open, then carried out. Every request
 * resolves, to false if nothing was copied.
 */
export function createCopyFlow(sessionId: string) {
  const state = createStore<{ pending: PendingCopy | null; isInFlight: boolean }>(() => ({
    pending: null,
    isInFlight: false,
  }))

  // Settles before clearing, because the resolver is kept in `pending` itself.
  function finish(isCopied: boolean): void {
    state.getState().pending?.settle(isCopied)
    state.setState({ pending: null, isInFlight: false })
  }

  /** A copy that has started is not cancelled. */
  function close(): void {
    if (!state.getState().isInFlight) finish(false)
  }

  async function request(copy: Copy, anchor: CopyAnchor | undefined): Promise<boolean> {
    // The menu would open over another tab, and take the focus.
    if (!useAppStore.getState().isRecordsTabActive) return false
    const { pending, isInFlight } = state.getState()
    // A second request never replaces the first. If the menu is still waiting for a choice, it
    // closes, the first request resolves to false, and so does this one.
    if (pending) {
      if (isInFlight) sayInProgress()
      else close()
      return false
    }
    // The list is taken once, at the time of the request. A note that starts a run while the menu
    // is open stays in it.
    const notes = (sessionOf(sessionId)?.documents ?? []).filter(
      ({ status, document_id }) => status !== 'in-progress' && !documentHasActiveRun(document_id),
    )
    return new Promise((settle) => state.setState({ pending: { copy, notes, anchor, settle } }))
  }

  async function requestSections(
    event: string,
    details: object,
    sectionBlocks: JSONContent[],
    anchor?: CopyAnchor,
    date = '',
  ) {
    const log = (name: string, more: object) =>
      telemetry.log({ name, properties: { session_id: sessionId, ...more } })
    log(`${event}_requested`, details)
    const hasSections = sectionBlocks.length > 0
    // Only a running copy is stopped here, so that it is logged as blocked. One that still waits
    // for a choice goes on to `request`, which closes it.
    if (hasSections && !state.getState().isInFlight) {
      const { content = [] } = forAnotherSession({ type: 'doc', content: sectionBlocks }, date)
      return request({ kind: 'sections', sectionBlocks: content, day: unlessToday(date) }, anchor)
    }
    log(`${event}_blocked`, { reason: hasSections ? 'copy_in_flight' : 'no_sections' })
    if (hasSections) sayInProgress()
    return false
  }

  return {
    state,
    close,

    /** Carries out the pending copy in the way that the doctor chose. */
    carryOut: async (run: (copy: Copy) => Promise<boolean>): Promise<void> => {
      const { pending, isInFlight } = state.getState()
      if (!pending || isInFlight) return
      // Set before `run` starts, so that `close` and a second choice do nothing until it ends. A
      // rejected run counts as not copied.
      state.setState({ isInFlight: true })
      finish(await run(pending.copy).catch(() => false))
    },

    onCopyToNote: async (
      text: string,
      anchor?: CopyAnchor,
      rows: CopiedVitalRow[] = [],
    ): Promise<boolean> => {
      if (!text.trim()) return false
      // Rows take precedence: with two rows and some text, two readings are copied and the text is
      // left out. Blank text has already ended the request, even if there are rows.
      return request(
        rows.length > 0 ? { kind: 'readings', readings: rows.map(toLabResultInput) } : textCopy(text),
        anchor,
      )
    },

    onCopyPublishedSections: (
      sections: JSONContent[],
      documentId: string,
      anchor?: CopyAnchor,
      date?: string,
    ) =>
      requestSections(
        'copy_scribe_sections',
        { section_count: sections.length, source_doc_id: documentId },
        sections,
        anchor,
        date,
      ),

    onCopyPrescriptionSections: (sections: PrescriptionSection[], anchor?: CopyAnchor, date?: string) =>
      requestSections(
        'copy_prescription_sections',
        { section_keys: sections.map(({ key }) => key) },
        sections.map(toCopiedSection).map(sectionToBlock),
        anchor,
        date,
      ),
  }
}

export type CopyFlow = ReturnType<typeof createCopyFlow>
