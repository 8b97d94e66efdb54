import type { JSONContent } from '@tiptap/core'
import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { sessionOf, useAppStore, type SessionDocument } from '@/core/store'
import { toast } from '@/core/ui'
import {
  activeStreamKeyForDocument,
  autoDocumentStreamKey,
  describeRunError,
  documentHasRun,
  getAgentRunSnapshot,
  getOpenEditor,
  hasAgentRun,
  markGenerated,
  startAgentRun,
  subscribeAgentRun,
  subscribeAllAgentRuns,
  wasClosedFromServer,
  wasGenerated,
} from '@/features/note'
import { refreshIfChangedElsewhere } from '@/features/note/documents'
import type { StreamFinishResult } from './streaming-note-view'
import type { useDocumentLoader } from './use-document-loader'

export const useRunValue = <Value>(read: () => Value) => useSyncExternalStore(subscribeAllAgentRuns, read)

function clearRegenerating(sessionId: string, documentId: string): void {
  if (sessionOf(sessionId)?.ui.regenerating_doc_id !== documentId) return
  useAppStore.getState().setSessionV2Ui(sessionId, { regenerating_doc_id: null })
}

interface DocumentRunOptions {
  sessionId: string
  record: SessionDocument
  loader: ReturnType<typeof useDocumentLoader>
  streamTrigger?: string | null
  onStreamTriggerConsumed?: () => void
}

/**
 * The run that a stored note's view shows in place of the note: an active one, a regeneration, or an automatic one for
 * a note that has nothing stored. A run that wrote the note stays, so that its editor need not be built again.
 */
export function useDocumentRun({
  sessionId,
  record,
  loader,
  streamTrigger,
  onStreamTriggerConsumed,
}: DocumentRunOptions) {
  const documentId = record.document_id
  const activeKey = useRunValue(() => activeStreamKeyForDocument(documentId))
  const hasRun = useRunValue(() => documentHasRun(documentId))
  const canGenerate = record.document_type === 'custom' && Boolean(record.template_id)
  const isEmpty = loader.state.status === 'empty'
  const isMissing =
    canGenerate && record.status === 'success' && isEmpty && !hasRun && !wasGenerated(documentId)
  // A note that another computer was still generating is read again once it is finished: the doctor may have corrected it
  const [wasUnfinished, setWasUnfinished] = useState(false)
  if (isEmpty && record.status === 'in-progress' && !wasUnfinished) setWasUnfinished(true)
  if (isMissing && wasUnfinished) {
    setWasUnfinished(false)
    loader.reload()
  }
  const startsAutomatically = isMissing && !wasUnfinished

  const [shown, setShown] = useState<{ key: string; isOver: boolean } | null>(null)
  const dueKey = activeKey ?? (startsAutomatically ? autoDocumentStreamKey(documentId) : null)
  if (dueKey && (!shown || shown.isOver)) setShown({ key: dueKey, isOver: false })
  const streamKey = shown?.key ?? null

  const regenerate = useEffectEvent(async () => {
    if (!shown || shown.isOver) {
      useAppStore.getState().setSessionV2Ui(sessionId, { regenerating_doc_id: documentId })
      // Another computer may have finished the note since it was read here
      if (isEmpty && (await refreshIfChangedElsewhere(sessionId, documentId).catch(() => false)))
        clearRegenerating(sessionId, documentId)
      else {
        // Queues the doctor's last edits ahead of the run
        void getOpenEditor(sessionId, documentId)?.save()
        const regenKey = `regen:${documentId}:${Date.now()}`
        startAgentRun({ sessionId, documentId, templateId: record.template_id, streamKey: regenKey })
      }
    }
    // A second press until now starts nothing
    onStreamTriggerConsumed?.()
  })
  const isReady = canGenerate && (loader.state.status !== 'loading' || streamKey !== null)
  // One trigger starts one run, however long the workspace takes to clear it
  const isTriggerUsed = useRef(false)
  useEffect(() => {
    if (!streamTrigger) isTriggerUsed.current = false
    else if (isReady && !isTriggerUsed.current) {
      isTriggerUsed.current = true
      void regenerate()
    }
  }, [streamTrigger, isReady])
  useEffect(() => () => clearRegenerating(sessionId, documentId), [sessionId, documentId])

  const endRun = ({ success, json }: StreamFinishResult) => {
    if (!streamKey) return
    const isWritten = json !== undefined && hasSections(json)
    setShown(isWritten ? { key: streamKey, isOver: true } : null)
    markGenerated(documentId)
    clearRegenerating(sessionId, documentId)
    if (isWritten) loader.setDocumentContent(json)
    // The editor that was open before the run has gone, and what it loaded may be older than the doctor's edits
    else if (wasClosedFromServer(streamKey) || loader.state.status !== 'empty') loader.reload()

    const { phase, error } = getAgentRunSnapshot(streamKey)
    if (!success && phase === 'error' && loader.state.status === 'ready') {
      toast.error('Failed to generate note', { description: describeRunError(error) })
    }
  }

  const endIfCancelled = useEffectEvent((key: string) => hasAgentRun(key) || endRun({ success: false }))
  useEffect(
    () => (streamKey ? subscribeAgentRun(streamKey, () => endIfCancelled(streamKey)) : undefined),
    [streamKey],
  )

  return { streamKey, endRun }
}

const hasSections = (json: JSONContent) => json.content?.some(({ type }) => type === 'sectionBlock') ?? false
