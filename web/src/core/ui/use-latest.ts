import { useLayoutEffect, useRef, type RefObject } from 'react'

/** A ref to the latest render's value, for handlers that are subscribed only once. */
export function useLatest<T>(value: T): Readonly<RefObject<T>> {
  const latest = useRef(value)
  useLayoutEffect(() => {
    latest.current = value
  })
  return latest
}
