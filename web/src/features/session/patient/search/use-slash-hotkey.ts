import { useEffect, useEffectEvent } from 'react'

const TEXT_ENTRY = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'
const OVERLAY = '[role="dialog"], [role="alertdialog"], [role="menu"]'

/** Calls back for a "/" that is not being typed into anything, unless a dialog or menu is open. */
export function useSlashHotkey(enabled: boolean, onPress: () => void): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== '/' || event.metaKey || event.ctrlKey || event.altKey) return
    if (event.target instanceof Element && event.target.closest(TEXT_ENTRY)) return
    if (document.querySelector(OVERLAY)) return
    event.preventDefault()
    onPress()
  })
  useEffect(() => {
    if (!enabled) return
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [enabled])
}
