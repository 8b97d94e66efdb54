import type { ReactNode } from 'react'
import {
  hasBeenPublished,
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

/** Names the notes that were changed since their publish, and the generated ones if none of them was ever published. */
function unpublishedNotesOf({ documents, ui }: SessionContent): string {
  const isGenerated = ({ document_type }: SessionDocument) => document_type === 'custom'
  const isUnpublishedVisit = !documents.some((note) => isGenerated(note) && hasBeenPublished(note))
  return documents
    .filter((note) => {
      const state = noteStateOf(note, ui.save_status_by_doc[note.document_id] ?? 'idle', undefined)
      const isExpected = hasBeenPublished(note) || (isUnpublishedVisit && isGenerated(note))
      return isExpected && state.hasContent && !state.isPublished
    })
    .map(({ document_name }) => document_name)
    .join(', ')
}

/** A visit may have several sessions, and the notes of the earlier ones are easily forgotten. */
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
