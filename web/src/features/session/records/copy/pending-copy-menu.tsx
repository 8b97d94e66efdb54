/*
 * Shows the menu that asks where a pending copy should go, as long as one is pending and the
 * records tab is active. What is pending comes from the flow's store, and each pick hands
 * `flow.carryOut` a function that receives the copy.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { useAppStore } from '@/core/store'
import { addToContext, copyToNewNote, copyToNote } from './copy-actions'
import type { CopyFlow } from './copy-flow'
import { CopyTargetMenu } from './copy-target-menu'

export function PendingCopyMenu({ sessionId, flow }: { sessionId: string; flow: CopyFlow }) {
  const pending = useStore(flow.state, (state) => state.pending)
  const isTabActive = useAppStore((state) => state.isRecordsTabActive)
  // The early return below only hides the menu; this also closes the flow when the doctor leaves
  // the tab.
  useEffect(() => {
    if (!isTabActive) flow.close()
  }, [isTabActive, flow])
  if (!pending || !isTabActive) return null
  const { kind } = pending.copy
  // For other kinds the handler stays undefined.
  const fitsContext = kind === 'readings' || kind === 'sections'
  return (
    <CopyTargetMenu
      notes={pending.notes}
      anchor={pending.anchor}
      askPosition={kind === 'html'}
      onPick={(note, position) =>
        flow.carryOut((copy) => copyToNote(sessionId, note.document_id, copy, position))
      }
      onCreateNote={() => flow.carryOut((copy) => copyToNewNote(sessionId, copy))}
      onAddToContext={fitsContext ? () => flow.carryOut((copy) => addToContext(sessionId, copy)) : undefined}
      onClose={flow.close}
    />
  )
}
