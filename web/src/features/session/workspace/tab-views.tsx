/*
 * Connects the editor's two note views to their tabs and keeps the shared `handles` map in step
 * with what is mounted. A view's handle is stored under its tab id, or document id, when it mounts
 * and removed when it unmounts. Whoever holds the map can thus read a note's text without
 * rendering it, as note removal does.
 */
import { memo, useCallback } from 'react'
import { DocumentNoteView, StreamingNoteView, type NoteViewHandle } from '@/features/editor'
import type { ErrorAction } from '@/features/editor/status'
import { templateIdOfTab, type SessionTab } from '../tabs/session-tab'
import type { TabViews } from './use-save-on-tab-change'

interface TabViewProps {
  sessionId: string
  handles: TabViews['notes']
}

interface StreamTabViewProps extends TabViewProps {
  tab: SessionTab
  /**
   * The view reports only its result, and the wrapper adds the tab id. A run may finish without a
   * document id.
   */
  onStreamFinished: (tabId: string, success: boolean, documentId?: string) => void
  onStreamDocumentId: (tabId: string, documentId: string) => void
}

// Both are memoised, so that switching tabs re-renders no editor.
export const StreamTabView = memo(function StreamTabView(props: StreamTabViewProps) {
  const { sessionId, tab, handles, onStreamFinished, onStreamDocumentId } = props
  return (
    <StreamingNoteView
      ref={useHandleSlot(handles, tab.id)}
      sessionId={sessionId}
      templateId={templateIdOfTab(tab.id)}
      streamKey={tab.id}
      documentName={tab.label}
      onFinished={({ success, documentId }) => onStreamFinished(tab.id, success, documentId)}
      onDocumentId={(documentId) => onStreamDocumentId(tab.id, documentId)}
    />
  )
})

interface DocumentTabViewProps extends TabViewProps {
  docId: string
  /**
   * Null unless a manual generation was requested for this very document.
   */
  streamTrigger: 'manual' | null
  onStreamTriggerConsumed: () => void
  errorAction: ErrorAction | null
}

export const DocumentTabView = memo(function DocumentTabView({
  docId,
  handles,
  ...props
}: DocumentTabViewProps) {
  // `props` holds what is left after `docId` and `handles`, so a property added to the interface
  // reaches the editor unchanged.
  return <DocumentNoteView ref={useHandleSlot(handles, docId)} documentId={docId} {...props} />
})

function useHandleSlot(handles: TabViews['notes'], tabId: string) {
  // React calls a changed ref callback with null and the new one with the handle. A stable
  // callback avoids taking the entry out and putting it back on each render.
  return useCallback(
    (handle: NoteViewHandle | null) => {
      if (handle) handles.set(tabId, handle)
      else handles.delete(tabId)
    },
    [handles, tabId],
  )
}
