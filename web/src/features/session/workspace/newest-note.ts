import { useEffect } from 'react'
import { onPageReturn } from '@/core/page-return'
import { hasUnsavedChanges } from '@/core/store'
import { refreshIfChangedElsewhere } from '@/features/note/documents'

const CHECK_EVERY_MS = 60_000

/** Shows at once what another computer has written in the note: the next save here would replace it. */
export function useNewestNote(sessionId: string, tabId: string, documentId: string): void {
  useEffect(() => {
    if (!documentId) return undefined
    const isEdited = () => hasUnsavedChanges(sessionId, tabId)
    const refresh = () => void refreshIfChangedElsewhere(sessionId, documentId, isEdited).catch(() => {})
    refresh()
    const timer = setInterval(refresh, CHECK_EVERY_MS)
    const stopWatching = onPageReturn(refresh)
    return () => {
      clearInterval(timer)
      stopWatching()
    }
  }, [sessionId, tabId, documentId])
}
