import { useEffect, useEffectEvent, type RefObject } from 'react'

/** Calls back on a press outside all the given elements, before the press reaches its target. */
export function useOutsidePress(
  active: boolean,
  inside: RefObject<Element | null>[],
  onPress: () => void,
): void {
  const check = useEffectEvent(({ target }: Event) => {
    if (!inside.some(({ current }) => target instanceof Node && current?.contains(target))) onPress()
  })
  useEffect(() => {
    if (!active) return
    const listener = (event: Event) => check(event)
    document.addEventListener('mousedown', listener, true)
    return () => document.removeEventListener('mousedown', listener, true)
  }, [active])
}
