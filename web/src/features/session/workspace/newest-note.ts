import { useEffect } from 'react'
import { onPageReturn } from '@/core/page-return'
import { refreshIfChangedElsewhere } from '@/features/note/documents'
import { hasUnsavedChanges } from './tab-state'

/**
 * Shows what another computer has written in the note, once the doctor comes back to its tab or to the window. Otherwise
 * the next save here would replace that.
 */
export function useNewestNote(sessionId: string, tabId: string, documentId: string): void {
  useEffect(() => {
    if (!documentId) return undefined
    const isEdited = () => hasUnsavedChanges(sessionId, tabId)
    const refresh = () => void refreshIfChangedElsewhere(sessionId, documentId, isEdited).catch(() => {})
    refresh()
    return onPageReturn(refresh)
  }, [sessionId, tabId, documentId])
}
