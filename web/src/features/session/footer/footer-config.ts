import type { ReactNode } from 'react'
import {
  isUnsaved,
  type AppStore,
  type DocumentLoadStatus,
  type DocumentSaveStatus,
  type SessionContent,
  type SessionDocument,
} from '@/core/store'
import { toEpochSeconds } from '@common/service-time.ts'
import { formatDateTime } from '@/core/ui'
import { publishedAtOf } from '@/features/note/documents'
import { isSessionBusy } from '@/features/recording/engine'
import { isFinishedNote, outputTemplatesOf } from '../tabs/session-tab'

export type ActionStatus = 'idle' | 'pending' | 'failed'

export interface FooterButtonSpec {
  key: string
  /** Rendered instead of the plain button. */
  element?: ReactNode
  label?: string
  icon?: ReactNode
  onClick?: () => void
  disabled?: boolean
  tooltip?: string | undefined
  disabledTooltip?: string | undefined
}

/** Everything that the footer shows. Times are epoch seconds. */
export interface FooterConfig {
  saveStatus?: DocumentSaveStatus | 'generating' | undefined
  lastSavedAt?: number | undefined
  buttons: FooterButtonSpec[]
  reviewPublish?: {
    onReviewPublish: () => void
    disabled: boolean
    isPublished: boolean
    publishedAt: number | undefined
    status: ActionStatus
  }
  endVisit?: { onEndVisit: () => void; isVisitEnded: boolean; status: ActionStatus } | undefined
}

export interface NoteState {
  hasContent: boolean
  isPublished: boolean
  /** Also set for a note that was edited after it had been published. */
  publishedAt: number | undefined
  /** Only what is in the medical record may be printed. */
  isPrintable: boolean
}

export function noteStateOf(
  note: SessionDocument,
  saveStatus: DocumentSaveStatus,
  loadStatus: DocumentLoadStatus | undefined,
): NoteState {
  const webhook = note.publish.emr_webhook
  // The stored content lags behind the editor until the next save.
  const isEdited = isUnsaved(saveStatus)
  const hasStoredContent = note.content === null ? note.status === 'success' : note.content !== ''
  const hasContent = loadStatus !== 'loading' && loadStatus !== 'error' && (isEdited || hasStoredContent)
  const isPublished = webhook?.status === 'success' && !isEdited
  return {
    hasContent,
    isPublished,
    publishedAt: toEpochSeconds(publishedAtOf(webhook)),
    isPrintable: hasContent && isPublished,
  }
}

/**
 * The names of the visit's notes that are still to be published: after a letter in a tab of its own, the prescription is
 * easily forgotten. Beside generated notes, typed ones are often only jottings, and copied ones only for reference, unless
 * they were published: since their correction, the medical record lacks them. After a sick note that was printed during the
 * recording, the visit's own notes are still to come.
 */
function unpublishedNotesOf(session: SessionContent): string {
  const { documents, ui } = session
  const notes = documents.map((note) => ({
    ...note,
    ...noteStateOf(note, ui.save_status_by_doc[note.document_id] ?? 'idle', undefined),
  }))
  const written = notes.filter(({ hasContent }) => hasContent)
  const isGenerated = ({ document_type }: SessionDocument) => document_type === 'custom'
  const hasGenerated = written.some(isGenerated)
  const unpublished = written
    .filter((note) => !note.isPublished && (!hasGenerated || isGenerated(note) || note.publishedAt))
    .map(({ document_name }) => document_name)
  const awaited = isSessionBusy(session)
    ? outputTemplatesOf(session).map(({ name }) => name)
    : notes
        .filter((note) => !note.hasContent && !isFinishedNote(note))
        .map(({ document_name }) => document_name)
  return [...unpublished, ...awaited].join(', ')
}

/** An X-ray or a recording that was ended by mistake leaves a visit with two sessions, whose first half is easily forgotten. */
export function unpublishedNotesOfVisit(
  { sessionV2ContentById: sessions }: AppStore,
  sessionId: string,
): string {
  const { additional_data, patient_details } = sessions[sessionId] ?? {}
  return Object.entries(sessions)
    .filter(([, session]) => session.additional_data['a_id'] === additional_data?.['a_id'])
    .filter(([, session]) => session.patient_details?.oid === patient_details?.oid)
    .map(([id, session]) => {
      const names = unpublishedNotesOf(session)
      return names && id !== sessionId ? `${names} of ${formatDateTime(session.created_at).time}` : names
    })
    .filter(Boolean)
    .join(', ')
}
