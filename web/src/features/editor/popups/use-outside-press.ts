import { useEffect, useEffectEvent, type RefObject } from 'react'

/** Sees each press before it reaches its target. */
function usePress(active: boolean, onPress: (event: Event) => void): void {
  const press = useEffectEvent(onPress)
  useEffect(() => {
    if (!active) return
    const listener = (event: Event) => press(event)
    document.addEventListener('mousedown', listener, true)
    return () => document.removeEventListener('mousedown', listener, true)
  }, [active])
}

/** Calls back on a press outside all the given elements. */
export function useOutsidePress(
  active: boolean,
  inside: RefObject<Element | null>[],
  onPress: () => void,
): void {
  usePress(active, ({ target }) => {
    if (!inside.some(({ current }) => target instanceof Node && current?.contains(target))) onPress()
  })
}

/** Calls back on a press outside both an open option list and the element that it belongs to. */
export function usePressOutsideList(
  open: boolean,
  ownerOf: () => Element | null | undefined,
  onPress: () => void,
): void {
  usePress(open, ({ target }) => {
    if (target instanceof Element && !ownerOf()?.contains(target) && !target.closest('[data-option-list]'))
      onPress()
  })
}
