import { useRef } from 'react'

/**
 * Props for a dialog's content that return the focus to the control that opened it. Radix does that only for its own
 * trigger element, which most of our dialogs don't have.
 */
export function useReturnFocus() {
  const opener = useRef<Element | null>(null)
  return {
    onOpenAutoFocus: () => {
      // A menu item is gone by the time the dialog closes; its menu's button is not.
      const menuButtonId = document.activeElement?.closest('[role="menu"]')?.getAttribute('aria-labelledby')
      opener.current = menuButtonId ? document.getElementById(menuButtonId) : document.activeElement
    },
    onCloseAutoFocus: () => {
      if (document.activeElement === document.body && opener.current instanceof HTMLElement)
        opener.current.focus({ preventScroll: true })
    },
  }
}
