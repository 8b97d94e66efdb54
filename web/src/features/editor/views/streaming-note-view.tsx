/*
 * Subscribes to a run in the shared run store, starts it if needed, and reports its document id
 * and its end to the caller. An inner component, rebuilt for each run, chooses between the page's
 * own copy and the server's. The live copy writes sections into a read-only editor and unlocks it
 * once the finished note is in place; the server's copy goes through the document loader and the
 * stored-note view. Run state lives outside React, so a view mounted later can show a finished run
 * without streaming it again.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
  useState,
  useSyncExternalStore,
  type Ref,
} from 'react'
import { sessionOf } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { cn } from '@/core/ui'
import {
  cancelAgentRun,
  erroredRunDocumentId,
  getAgentRunSnapshot,
  isRunActive,
  startAgentRun,
  streamJson,
  streamMarkdown,
  subscribeAgentRun,
  wasClosedFromServer,
  type AgentRunSnapshot,
} from '@/features/note'
import { cellText } from '@/features/note/blocks'
import { isLatestContent } from '@/features/note/documents'
import { sectionsToDocument, sectionsToMarkdown } from '@/features/note/sections'
import { EditableNote, type OpenNote } from './editable-note'
import { noteViewLayout, type NoteViewHandle } from './note-view-handle'
import { StoredNote, useReloadRequest } from './stored-note'
import { GeneratingPlaceholder, StreamErrorBanner, StreamingCaret, StreamMessages } from './stream-status'
import { useDocumentLoader } from './use-document-loader'
import type { NoteIds } from './use-document-save'
import { useFollowStream, useHasJustMoved, useLiveDocument } from './use-live-document'
import { usePasteScroll } from './use-paste-scroll'

export interface StreamFinishResult {
  success: boolean
  /** Absent after a failure, and when the note is the server's copy of a run whose stream broke. */
  json?: JSONContent
  documentId?: string
}

interface StreamingNoteViewProps {
  sessionId: string
  templateId: string
  streamKey: string
  documentName?: string
  /** The stored document that the run is to write. */
  documentId?: string
  /** Records the save status of the doctor's edits under the document's id, and not under the stream key. */
  savesAsDocument?: boolean
  onFinished?: (result: StreamFinishResult) => void
  onDocumentId?: (documentId: string) => void
  ref?: Ref<NoteViewHandle>
}

/**
 * Starts a run unless it exists, shows its note as it is generated, and lets the doctor edit it afterwards.
 */
export function StreamingNoteView(props: StreamingNoteViewProps) {
  const { sessionId, templateId, streamKey, documentId: requestedId, onFinished, onDocumentId } = props
  // Kept stable because `useSyncExternalStore` subscribes anew whenever it receives a different
  // function.
  const subscribe = useCallback((listener: () => void) => subscribeAgentRun(streamKey, listener), [streamKey])
  const run = useSyncExternalStore(subscribe, () => getAgentRunSnapshot(streamKey))
  const { phase, runId } = run
  const namedId = run.state.document_id

  useEffect(
    () => startAgentRun({ sessionId, templateId, streamKey, documentId: requestedId }),
    [sessionId, templateId, streamKey, requestedId],
  )

  // An effect event, so that the effect below depends on the phase alone: new callbacks or a
  // changed run state don't report the same end twice. `json` is left out when the server closed
  // the stream, as the sections held here may be incomplete.
  const reportEnd = useEffectEvent(() => {
    const success = phase === 'finished'
    const json = success && !wasClosedFromServer(streamKey) ? sectionsToDocument(run.state) : undefined
    onFinished?.({ success, json, documentId: namedId || undefined })
  })
  useEffect(() => {
    if (phase === 'finished' || phase === 'error') reportEnd()
  }, [phase])

  const reportDocumentId = useEffectEvent((id: string) => onDocumentId?.(id))
  useEffect(() => {
    if (namedId) reportDocumentId(namedId)
  }, [namedId])

  if (phase === 'idle') return null
  // `runId` in the key gives a resumed run a fresh editor and fresh state, although its stream key
  // is the same.
  return (
    <RunNote key={`${streamKey} ${runId}`} {...props} run={run} documentId={namedId || requestedId || ''} />
  )
}

type RunNoteProps = StreamingNoteViewProps & { run: AgentRunSnapshot; documentId: string }

/** The page's copy of a run's note is shown only as long as the server has no better one. */
function RunNote(props: RunNoteProps) {
  const { sessionId, documentId, streamKey, run } = props
  const isFinished = run.phase === 'finished'
  // Checked once, on mounting. It matters for reopening a finished run: if the session's latest
  // content differs from the stream's markdown, someone wrote the note since. A run watched from
  // its start begins with false.
  const [isServerNewer, setIsServerNewer] = useState(
    () => isFinished && !isLatestContent(sessionOf(sessionId), documentId, streamMarkdown(streamKey)),
  )
  // An unfinished or failed run keeps the live copy, whatever the server holds.
  const showsServerCopy = isFinished && (isServerNewer || wasClosedFromServer(streamKey))
  const markServerNewer = useCallback(() => setIsServerNewer(true), [])
  // Listens only while the finished live copy is shown. During the run a request stays pending
  // until the end, and once the server's copy is shown, `ServerCopy` handles requests itself by
  // reloading.
  useReloadRequest(sessionId, isFinished && !showsServerCopy ? documentId : '', markServerNewer)
  return showsServerCopy ? <ServerCopy {...props} /> : <LiveNote {...props} />
}

/**
 * Leaving out the stream key also means that `useDocumentSave` doesn't write edits back to the
 * stream's content.
 */
const noteIdsOf = ({ sessionId, documentId, streamKey, savesAsDocument }: RunNoteProps): NoteIds => ({
  sessionId,
  documentId,
  streamKey: savesAsDocument ? undefined : streamKey,
})

function ServerCopy(props: RunNoteProps) {
  const { sessionId, documentId, documentName, ref } = props
  const loader = useDocumentLoader(sessionId, documentId)
  useReloadRequest(sessionId, documentId, loader.reload)
  return <StoredNote {...noteIdsOf(props)} {...{ documentName, loader, ref }} />
}

function LiveNote(props: RunNoteProps) {
  const { sessionId, templateId, documentId, streamKey, documentName, run, ref } = props
  const { state, messages, toolCalls } = run
  const isActive = isRunActive(run)
  const isFinished = run.phase === 'finished'
  const itemCount = state.sections.length + messages.length + toolCalls.length
  const hasContent = itemCount > 0
  const openNote = useRef<OpenNote>(null)

  // Fixed for the life of this view. Mounted on a finished run, it takes the stream's stored JSON,
  // which includes saved edits, before converting the sections again. Mounted earlier, it is
  // undefined and the editor is filled section by section.
  const [initialJSON] = useState(() =>
    isFinished ? (streamJson(streamKey) ?? sectionsToDocument(state)) : undefined,
  )
  const [editor, setEditor] = useState<Editor | null>(null)
  // Passing null keeps `useLiveDocument` from writing the sections over a note that was opened
  // with its content.
  const isComplete = useLiveDocument(initialJSON ? null : editor, run) || initialJSON !== undefined

  const scrollRef = usePasteScroll(sessionId, documentId, isComplete)
  // A count of 0 turns following off, so a run that has stopped no longer pulls the page down.
  useFollowStream(scrollRef, isActive ? itemCount : 0, isComplete)
  const hasJustMoved = useHasJustMoved(isComplete)

  useImperativeHandle(ref, () => {
    // Until the note is complete, the editor may lag behind the run, so the getters convert the
    // run's sections instead and `save` resolves to true without writing.
    const note = () => (isComplete ? openNote.current : null)
    return {
      getDocumentId: () => documentId,
      getMarkdown: () => note()?.getMarkdown() ?? sectionsToMarkdown(state),
      getJson: () => note()?.getJson() ?? initialJSON ?? sectionsToDocument(state),
      save: () => note()?.save() ?? Promise.resolve(true),
    }
  }, [documentId, state, initialJSON, isComplete])

  const resume = () => {
    // The failed run's own document comes first, so that resuming continues that note. If neither
    // id is known, '' becomes undefined when the run is started below.
    const erroredId = erroredRunDocumentId(streamKey) ?? documentId
    const properties = { session_id: sessionId, template_id: templateId, document_id: erroredId }
    telemetry.log({ name: 'resume_generation_clicked', properties })
    // Without a template there is nothing to generate from: the click is logged as blocked and the
    // failed run stays on screen.
    if (!templateId) {
      const reason = { session_id: sessionId, reason: 'no_template_id', phase: run.phase }
      telemetry.log({ name: 'resume_generation_blocked', properties: reason })
      return
    }
    // The old run has to go first, because a run that exists under this stream key would not be
    // started again.
    cancelAgentRun(streamKey)
    startAgentRun({ sessionId, templateId, streamKey, documentId: erroredId || undefined })
  }

  // The editor is mounted in every phase, even under the placeholder, since sections can be
  // written only once it has reported ready.
  return (
    <div ref={scrollRef} className={noteViewLayout} aria-busy={isActive}>
      {isActive && !hasContent ? (
        <GeneratingPlaceholder documentName={documentName} />
      ) : (
        <StreamErrorBanner run={run} onResume={resume} />
      )}
      <StreamMessages messages={messages} />
      <EditableNote
        ref={openNote}
        {...noteIdsOf(props)}
        {...{ documentName, initialJSON }}
        editable={isComplete}
        className={cn(isActive && 'pb-0 [&_.scribe-editor]:min-h-0', hasJustMoved && 'pointer-events-none')}
        onEditorReady={setEditor}
      />
      {isActive && hasContent && <StreamingCaret />}
      {isFinished && state.omitted_sections.length > 0 && (
        <p data-no-print className="px-11.5 pb-6 text-xs text-ink-faint">
          Skipped (no transcript signal): {cellText(state.omitted_sections)}
        </p>
      )}
    </div>
  )
}
