import { useLayoutEffect, useRef, type RefObject } from 'react'

/** For handlers that are subscribed once: they find the value of the latest render. */
export function useLatest<T>(value: T): Readonly<RefObject<T>> {
  const latest = useRef(value)
  useLayoutEffect(() => {
    latest.current = value
  })
  return latest
}
