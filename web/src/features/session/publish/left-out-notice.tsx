import { useCallback, useSyncExternalStore } from 'react'
import { counted } from '@common/counted.ts'
import { tellDoctor } from '@/core/messages'
import { Notice, toast } from '@/core/ui'
import { getPendingSuggestions } from '@/features/askai/suggestions'
import { getOpenEditor } from '@/features/note'

/** What waits for the doctor's decision. */
function leftOutOf(state: Parameters<typeof getPendingSuggestions>[0]): string[] {
  let conflicts = 0
  state.doc.descendants(({ attrs }) => {
    if (attrs.pendingConflict) conflicts++
  })
  const suggestions = getPendingSuggestions(state).length
  return [
    suggestions > 0 && `${counted(suggestions, 'suggestion')} from Ask AI that you have not accepted`,
    conflicts > 0 && `${counted(conflicts, 'copied lab value')} whose conflict you have not resolved`,
  ].filter((what) => what !== false)
}

/** Says for a copied note what the notice below says in a dialog. It stays, as the doctor goes on to another program. */
export function warnOfLeftOut(sessionId: string, documentId: string): void {
  const editor = getOpenEditor(sessionId, documentId)?.getEditor()
  const leftOut = editor ? leftOutOf(editor.state).join(', and ') : ''
  const id = 'copy-leaves-out'
  const text = `The copied text leaves out ${leftOut}.`
  if (leftOut) tellDoctor({ sessionId, kind: 'warning', text, needsDoctor: true, id })
  else toast.dismiss(id)
}

interface LeftOutNoticeProps {
  sessionId: string
  documentId: string
  className?: string
}

/**
 * For a dialog that sends the note off: names the changes that still wait for a decision and would not be sent. More
 * may arrive while the dialog is open.
 */
export function LeftOutNotice({ sessionId, documentId, className }: LeftOutNoticeProps) {
  const editor = getOpenEditor(sessionId, documentId)?.getEditor()
  const subscribe = useCallback(
    (onChange: () => void) => {
      editor?.on('transaction', onChange)
      return () => void editor?.off('transaction', onChange)
    },
    [editor],
  )
  const state = useSyncExternalStore(subscribe, () => editor?.state)
  if (!state) return null
  return leftOutOf(state).map((what) => (
    <Notice key={what} tone="warning" title={`This document leaves out ${what}.`} className={className} />
  ))
}
