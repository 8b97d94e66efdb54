import { useCallback, useSyncExternalStore } from 'react'
import { counted } from '@common/counted.ts'
import { Notice } from '@/core/ui'
import { getPendingSuggestions } from '@/features/askai/suggestions'
import { getOpenEditor } from '@/features/note'

interface PendingSuggestionsNoticeProps {
  sessionId: string
  documentId: string
  className?: string
}

/**
 * For a dialog that sends the note off: who has asked Ask AI for a change and overlooked it would send the old value. The
 * change may still arrive while the dialog is open.
 */
export function PendingSuggestionsNotice({
  sessionId,
  documentId,
  className,
}: PendingSuggestionsNoticeProps) {
  const editor = getOpenEditor(sessionId, documentId)?.getEditor()
  const subscribe = useCallback(
    (onChange: () => void) => {
      editor?.on('transaction', onChange)
      return () => void editor?.off('transaction', onChange)
    },
    [editor],
  )
  const count = useSyncExternalStore(subscribe, () =>
    editor ? getPendingSuggestions(editor.state).length : 0,
  )
  if (!count) return null
  const suggestions = counted(count, 'suggestion')
  return (
    <Notice
      tone="warning"
      title={`This document leaves out ${suggestions} from Ask AI that you have not accepted.`}
      className={className}
    />
  )
}
