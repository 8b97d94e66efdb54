import { useEffect, useEffectEvent, useRef, useState } from 'react'

interface InfiniteScrollOptions {
  /** The scroll area. Defaults to the viewport. */
  root?: Element | null
  rootMargin?: string
  threshold?: number
  onIntersect: () => void
  enabled?: boolean
  debounceMs?: number
}

/** Calls back while the element that gets the returned ref is in view, at most once in `debounceMs`. */
export function useInfiniteScroll(options: InfiniteScrollOptions): (sentinel: Element | null) => void {
  const { root = null, rootMargin = '50px', threshold = 0.1, enabled = true, debounceMs = 300 } = options
  const [sentinel, setSentinel] = useState<Element | null>(null)
  const lastCall = useRef(-Infinity)
  const onIntersect = useEffectEvent(options.onIntersect)

  useEffect(() => {
    if (!enabled || !sentinel) return
    let timer: ReturnType<typeof setTimeout> | undefined
    // An observer reports changes only, and in a tall window the sentinel never leaves the view.
    const reobserve = () => {
      observer.unobserve(sentinel)
      observer.observe(sentinel)
    }
    const observer = new IntersectionObserver(
      (entries) => {
        clearTimeout(timer)
        if (!entries.at(-1)?.isIntersecting) return
        if (performance.now() - lastCall.current >= debounceMs) {
          lastCall.current = performance.now()
          onIntersect()
        }
        timer = setTimeout(reobserve, lastCall.current + debounceMs - performance.now())
      },
      { root, rootMargin, threshold },
    )
    observer.observe(sentinel)
    return () => {
      clearTimeout(timer)
      observer.disconnect()
    }
  }, [enabled, sentinel, root, rootMargin, threshold, debounceMs])

  return setSentinel
}
