import { useEffect, useEffectEvent } from 'react'

/** Calls back on a press outside both an open option list and the element that it belongs to. */
export function usePressOutsideList(
  open: boolean,
  ownerOf: () => Element | null | undefined,
  onPress: () => void,
): void {
  const check = useEffectEvent(({ target }: Event) => {
    if (target instanceof Element && !ownerOf()?.contains(target) && !target.closest('[data-option-list]'))
      onPress()
  })
  useEffect(() => {
    if (!open) return
    const listener = (event: Event) => check(event)
    document.addEventListener('mousedown', listener, true)
    return () => document.removeEventListener('mousedown', listener, true)
  }, [open])
}
