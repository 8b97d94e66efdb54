import { useEffect, useEffectEvent, useRef } from 'react'
import { isInTextField } from '@/core/input'

const OVERLAY = '[role="dialog"], [role="alertdialog"], [role="menu"]'
/** A "/" this soon after another character is part of a text such as "120/80", whose editor has just gone. */
const TYPING_GAP_MS = 2000

/** Calls back for a "/" that is not being typed into anything, unless a dialog or menu is open. */
export function useSlashHotkey(enabled: boolean, onPress: () => void): void {
  const lastTypedAt = useRef(-Infinity)
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.metaKey || event.ctrlKey || event.altKey) return
    if (event.key === 'Escape' || event.key === 'Tab') lastTypedAt.current = -Infinity
    else if (/^[^\s/]$/.test(event.key)) lastTypedAt.current = event.timeStamp
    if (event.key !== '/' || event.timeStamp - lastTypedAt.current < TYPING_GAP_MS) return
    if (isInTextField(event.target)) return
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
