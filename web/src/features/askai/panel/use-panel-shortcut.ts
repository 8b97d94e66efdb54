import { useEffect } from 'react'
import { logAskAiEvent } from '@/core/telemetry'
import { askAiPanelStore } from '../panel-store'

/** Ctrl+I or ⌘I toggles the panel. The note editor uses the same keys for italics, and takes priority. */
export function usePanelShortcut(sessionId: string): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const isShortcut = (event.metaKey || event.ctrlKey) && !event.altKey && event.key.toLowerCase() === 'i'
      if (!isShortcut || event.defaultPrevented) return
      event.preventDefault()
      const { isOpen, toggle } = askAiPanelStore.getState()
      logAskAiEvent(isOpen ? 'close_requested' : 'open_requested', sessionId, { source: 'shortcut' })
      toggle()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [sessionId])
}
