import { useEffect } from 'react'
import { logAskAiEvent } from '@/core/telemetry'
import { askAiPanelStore } from '../panel-store'
import { isTypingElsewhere } from './typing-elsewhere'

/** Ctrl+I or ⌘I toggles the panel. The note editor uses the same keys for italics, and takes priority. */
export function usePanelShortcut(sessionId: string): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const isShortcut = (event.metaKey || event.ctrlKey) && !event.altKey && event.key.toLowerCase() === 'i'
      if (!isShortcut || event.defaultPrevented) return
      event.preventDefault()
      const { isOpen, toggle } = askAiPanelStore.getState()
      logAskAiEvent(isOpen ? 'close_requested' : 'open_requested', sessionId, { source: 'shortcut' })
      // The composer never takes the focus from a field, so the field lets go of it
      if (!isOpen && isTypingElsewhere()) (document.activeElement as HTMLElement).blur()
      toggle()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [sessionId])
}
