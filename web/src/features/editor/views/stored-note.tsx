/*
 * Renders a stored note according to the state of a loader that the caller owns: a skeleton while
 * loading, an error panel with a retry, and otherwise a replacement or the editor. Each loader
 * version gets its own editor, and the view counts as settled once that editor reports ready. The
 * imperative handle answers from the open editor and falls back to the loaded content when none is
 * mounted. A separate hook turns a reload request in the session's UI state into a callback and
 * then clears it.
 */
import {
  useCallback,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
  type ReactNode,
  type Ref,
} from 'react'
import { useAppStore, useSession } from '@/core/store'
import { SessionBodySkeleton } from '@/core/ui'
import { ErrorStatePanel, type ErrorState } from '../status'
import { EditableNote, type OpenNote } from './editable-note'
import { noteViewLayout, type NoteViewHandle } from './note-view-handle'
import type { useDocumentLoader } from './use-document-loader'
import type { NoteIds } from './use-document-save'
import { usePasteScroll } from './use-paste-scroll'

type Loader = ReturnType<typeof useDocumentLoader>

const loadFailedState: ErrorState = {
  title: 'Failed to load document',
  description: 'The note could not be read, and has not been changed. Check your connection and try again.',
  iconVariant: 'notes-failed',
  showDownload: false,
}

interface StoredNoteProps extends NoteIds {
  loader: Loader
  documentName?: string
  /** Shown in place of the editor. */
  replacement?: ReactNode
  ref?: Ref<NoteViewHandle>
}

/** The server's copy of a note: loading, unreadable, or in the editor. */
export function StoredNote({ loader, replacement, ref, ...note }: StoredNoteProps) {
  const { sessionId, documentId } = note
  const { state, version, reload } = loader
  const openNote = useRef<OpenNote>(null)
  const [shownVersion, setShownVersion] = useState<number>()
  // Remembers which version's editor became ready, not merely that one did. After a reload moves
  // version 1 to 2, the comparison below is false again until the new editor reports.
  const onEditorReady = useCallback(() => setShownVersion(version), [version])
  const scrollRef = usePasteScroll(sessionId, documentId, shownVersion === version)

  const initialJSON = 'initialJSON' in state ? state.initialJSON : undefined
  // An empty note gives '' while a loading or unreadable one gives undefined, so `getMarkdown`
  // callers can tell "no text" from "not known".
  const initialValue =
    'initialValue' in state ? state.initialValue : state.status === 'empty' ? '' : undefined
  useImperativeHandle(
    ref,
    () => ({
      getDocumentId: () => documentId,
      getMarkdown: () => openNote.current?.getMarkdown() ?? initialValue,
      getJson: () => openNote.current?.getJson() ?? initialJSON,
      // Without a mounted editor there are no edits to store, so this resolves to true.
      save: () => openNote.current?.save() ?? Promise.resolve(true),
    }),
    [documentId, initialJSON, initialValue],
  )

  const body = () => {
    if (state.status === 'loading') return <SessionBodySkeleton />
    if (state.status === 'error') {
      return (
        <ErrorStatePanel
          sessionId={sessionId}
          state={loadFailedState}
          action={{ label: 'Try again', onClick: reload }}
        />
      )
    }
    // The key rebuilds the editor for each version, which is how reloaded content gets in.
    return (
      replacement ?? (
        <EditableNote
          key={version}
          ref={openNote}
          {...note}
          initialJSON={initialJSON}
          initialValue={initialValue}
          placeholder="Start typing, or press / to add a section"
          onEditorReady={onEditorReady}
        />
      )
    )
  }
  return (
    <div ref={scrollRef} className={noteViewLayout}>
      {body()}
    </div>
  )
}

/** Calls back when something was copied into the note on the server, so that the view has to read it again. */
export function useReloadRequest(sessionId: string, documentId: string, onReload: () => void): void {
  const isRequested = useSession(sessionId, (session) => session?.ui.pending_reload_doc_id === documentId)
  useEffect(() => {
    // The request is cleared only after `onReload` has been called. A request for another document
    // stays in the session untouched.
    if (!isRequested) return
    onReload()
    useAppStore.getState().setSessionV2Ui(sessionId, { pending_reload_doc_id: null })
  }, [isRequested, sessionId, onReload])
}
