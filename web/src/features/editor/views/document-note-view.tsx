/*
 * Picks what is shown for one note of a session: a skeleton until the store has its record, the
 * streaming view while there is a stream key, and otherwise the stored note, with a panel or
 * skeleton in its place when it is empty. The loader holds the content, and the result of a
 * finished run is put into it only while it is empty. If the server has confirmed the note but the
 * loader finds nothing, a few timed reloads follow before the note counts as missing.
 */
import { useEffect, useState, type Ref } from 'react'
import { sessionOf, useSession, type SessionDocument } from '@/core/store'
import { SessionBodySkeleton } from '@/core/ui'
import {
  documentBackendVerified,
  documentHasErroredRun,
  finishedContentForDocument,
  markGenerated,
  markSeedConsumed,
  runErrorForDocument,
  seedContentForDocument,
} from '@/features/note'
import { isLatestContent, sessionDocumentOf } from '@/features/note/documents'
import type { ErrorAction } from '../status'
import { MissingNotePanel } from './note-panels'
import type { NoteViewHandle } from './note-view-handle'
import { StoredNote, useReloadRequest } from './stored-note'
import { StreamingNoteView } from './streaming-note-view'
import { useDocumentLoader } from './use-document-loader'
import { useDocumentRun, useRunValue } from './use-document-run'

const MAX_REFETCHES = 3
const REFETCH_AFTER_MS = 1500

export interface DocumentNoteViewProps {
  sessionId: string
  documentId: string
  /** Asks for the note to be generated again, such as "manual". */
  streamTrigger?: string | null
  onStreamTriggerConsumed?: () => void
  /** The main button of the panels that say why the note has no text. */
  errorAction?: ErrorAction | null
  ref?: Ref<NoteViewHandle>
}

/** A stored note: loads, edits and saves it, and shows its run while it is being generated. */
export function DocumentNoteView(props: DocumentNoteViewProps) {
  const { sessionId, documentId } = props
  const record = useSession(sessionId, (session) => sessionDocumentOf(session, documentId))
  return record ? (
    <KnownNote key={`${sessionId} ${documentId}`} {...props} record={record} />
  ) : (
    <SessionBodySkeleton />
  )
}

function KnownNote(props: DocumentNoteViewProps & { record: SessionDocument }) {
  const { sessionId, documentId, record, errorAction, ref } = props
  // Read once per mount; the key on KnownNote makes another note start afresh. A seed that is not
  // the latest content is dropped, so the loader starts without one.
  const [seed] = useState(() => {
    const content = seedContentForDocument(documentId)
    return isLatestContent(sessionOf(sessionId), documentId, content?.markdown) ? content?.json : undefined
  })
  const loader = useDocumentLoader(sessionId, documentId, seed)
  const { setDocumentContent, reload } = loader
  const isEmpty = loader.state.status === 'empty'
  const { streamKey, endRun } = useDocumentRun({ ...props, loader })
  useReloadRequest(sessionId, documentId, reload)

  // A run can also finish unseen, while the note is being read
  const finished = useRunValue(() => finishedContentForDocument(documentId))
  // The run is marked as used even when the note already has text, but its content is set only
  // into an empty note, so text that was loaded or edited is not replaced.
  useEffect(() => {
    if (!finished) return
    markSeedConsumed(documentId)
    markGenerated(documentId)
    if (isEmpty) setDocumentContent(finished.json)
  }, [finished, isEmpty, documentId, setDocumentContent])

  // An empty string means that a run failed without a message, and undefined that none failed, so
  // compare with undefined and not by truthiness.
  const runError = useRunValue(() =>
    documentHasErroredRun(documentId) ? (runErrorForDocument(documentId) ?? '') : undefined,
  )
  const isOnServer = useRunValue(() => documentBackendVerified(documentId))
  const isRefetching = useRefetch(isOnServer && isEmpty && runError === undefined && !finished, reload)

  const documentName = record.document_name
  if (streamKey) {
    return (
      <StreamingNoteView
        {...{ sessionId, documentId, streamKey, documentName, ref }}
        templateId={record.template_id}
        savesAsDocument
        onFinished={endRun}
      />
    )
  }

  const replacement = () => {
    if (!isEmpty) return undefined
    if (isRefetching || finished) return <SessionBodySkeleton />
    if (record.status !== 'failure' && record.document_type !== 'custom') return undefined
    return <MissingNotePanel sessionId={sessionId} record={record} runError={runError} action={errorAction} />
  }
  return <StoredNote {...{ sessionId, documentId, documentName, loader, ref }} replacement={replacement()} />
}

/** The server has confirmed the note, but may take a moment to serve it. True while another read is to come. */
function useRefetch(isDue: boolean, reload: () => void): boolean {
  // Counts 0, 1 and 2 allow another read; at 3 the waiting ends and the caller stops showing the
  // skeleton. The count lasts until unmount.
  const [count, setCount] = useState(0)
  const isWaiting = isDue && count < MAX_REFETCHES
  useEffect(() => {
    if (!isWaiting) return undefined
    const timer = setTimeout(() => {
      setCount((made) => made + 1)
      reload()
    }, REFETCH_AFTER_MS)
    return () => clearTimeout(timer)
  }, [isWaiting, reload])
  return isWaiting
}
