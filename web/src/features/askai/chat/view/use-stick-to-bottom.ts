import { useCallback, useLayoutEffect, useRef, useState } from 'react'

const AWAY_PX = 80

/**
 * Keeps the end of the thread in view, unless the doctor has scrolled up. Sending a message scrolls back
 * down.
 */
export function useStickToBottom(sentCount: number) {
  const scrollRef = useRef<HTMLDivElement>(null)
  const isAway = useRef(false)
  const lastTop = useRef(0)
  const [isAwayFromBottom, setIsAwayFromBottom] = useState(false)

  const scrollToBottom = useCallback((behavior: ScrollBehavior = 'instant') => {
    scrollRef.current?.scrollTo({ top: scrollRef.current.scrollHeight, behavior })
  }, [])

  const onScroll = () => {
    if (!scrollRef.current) return
    const { scrollHeight, scrollTop, clientHeight } = scrollRef.current
    // A scroll to the bottom is reported a frame later, when a long chunk may have added more than the margin
    const mayHaveLeft = isAway.current || scrollTop < lastTop.current
    lastTop.current = scrollTop
    isAway.current = mayHaveLeft && scrollHeight - scrollTop - clientHeight > AWAY_PX
    setIsAwayFromBottom(isAway.current)
  }

  const threadRef = useCallback(
    (thread: HTMLDivElement) => {
      const observer = new ResizeObserver(() => isAway.current || scrollToBottom())
      observer.observe(thread)
      // A growing composer takes room from the scroll area
      observer.observe(thread.parentElement!)
      return () => observer.disconnect()
    },
    [scrollToBottom],
  )

  useLayoutEffect(() => {
    if (sentCount === 0) return
    isAway.current = false
    scrollToBottom()
  }, [sentCount, scrollToBottom])

  return { scrollRef, threadRef, onScroll, isAwayFromBottom, onJumpToLatest: () => scrollToBottom('smooth') }
}
