import { useEffect } from 'react'
import { useStore } from 'zustand'
import { askAiPanelStore } from '@/features/askai'
import { setSidebarExpanded, useSidebarState } from './sidebar-state'

/** In a smaller window, the sidebar and the assistant's panel together leave too little for the note. */
const ROOM_FOR_BOTH_PX = 1280

const needsRoom = () => askAiPanelStore.getState().isOpen && window.innerWidth < ROOM_FOR_BOTH_PX

let expandsOnClose = false

/** Expands the sidebar now or, if the assistant's panel needs the room, when that closes. */
export function expandSidebarWhenThereIsRoom(): void {
  if (needsRoom()) expandsOnClose = true
  else setSidebarExpanded(true)
}

/**
 * Collapses the sidebar while the assistant's panel is open in a small window. The doctor can still expand
 * it.
 */
export function useRoomForAssistant(): void {
  const isOpen = useStore(askAiPanelStore, (state) => state.isOpen)
  useEffect(() => {
    if (!isOpen) return undefined
    expandsOnClose = false
    const makeRoom = () => {
      if (!needsRoom() || !useSidebarState.getState().isExpanded) return
      expandsOnClose = true
      setSidebarExpanded(false)
    }
    makeRoom()
    // Also when a maximised window is made small again
    const roomForBoth = matchMedia(`(min-width: ${ROOM_FOR_BOTH_PX}px)`)
    roomForBoth.addEventListener('change', makeRoom)
    return () => {
      roomForBoth.removeEventListener('change', makeRoom)
      if (expandsOnClose) setSidebarExpanded(true)
    }
  }, [isOpen])
}
