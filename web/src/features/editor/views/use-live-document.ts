import type { Editor } from '@tiptap/core'
import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import type { AgentRunSnapshot } from '@/features/note'
import { LiveDocument } from './live-document'

/** Writes the run's sections into the editor. True once it holds the finished note, which is then left alone. */
export function useLiveDocument(
  editor: Editor | null,
  { state: { sections }, phase }: AgentRunSnapshot,
): boolean {
  const live = useRef<LiveDocument>(null)
  const [isComplete, setIsComplete] = useState(false)

  useEffect(() => {
    if (!editor || isComplete) return undefined
    const created = new LiveDocument(editor)
    live.current = created
    return () => created.stop()
  }, [editor, isComplete])

  useEffect(() => {
    if (!editor || isComplete) return undefined
    if (phase !== 'finished') return live.current?.show(sections)
    // Node views render synchronously, which React forbids inside an effect. A timer, since animation frames
    // don't fire in a minimised window.
    const timer = setTimeout(() => {
      live.current?.showNow(sections)
      setIsComplete(true)
    })
    return () => clearTimeout(timer)
  }, [editor, isComplete, sections, phase])
  return isComplete
}

/** True for the half second after the note is complete. Its lines have just moved, and a press would hit the wrong one. */
export function useHasJustMoved(isComplete: boolean): boolean {
  const [isSettled, setIsSettled] = useState(isComplete)
  useEffect(() => {
    if (!isComplete) return undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    // A long note takes a while to appear
    const frame = requestAnimationFrame(() => (timer = setTimeout(() => setIsSettled(true), 500)))
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
  }, [isComplete])
  return isComplete && !isSettled
}

/** Keeps the end of a growing note in view, and returns to its top when it is complete, unless the doctor has scrolled. */
export function useFollowStream(
  scrollRef: RefObject<HTMLElement | null>,
  itemCount: number,
  isComplete: boolean,
): void {
  const isFollowing = useRef(true)
  useEffect(() => {
    const listening = new AbortController()
    for (const type of ['wheel', 'pointerdown']) {
      scrollRef.current?.addEventListener(type, () => (isFollowing.current = false), {
        passive: true,
        signal: listening.signal,
      })
    }
    return () => listening.abort()
  }, [scrollRef])

  useEffect(() => {
    const container = scrollRef.current
    if (!container || !itemCount || isComplete) return undefined
    // After the frame in which the new section appears
    const timer = setTimeout(() => {
      if (isFollowing.current) container.scrollTo({ top: container.scrollHeight, behavior: 'smooth' })
    }, 50)
    return () => clearTimeout(timer)
  }, [scrollRef, itemCount, isComplete])

  // Not smooth: the note is editable by now, and must not slide away under a click or stop halfway
  useLayoutEffect(() => {
    if (isComplete && isFollowing.current) scrollRef.current?.scrollTo({ top: 0, behavior: 'instant' })
  }, [scrollRef, isComplete])
}
