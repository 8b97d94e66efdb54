import { useEffect, useRef } from 'react'
import { useAppStore, useSession } from '@/core/store'

/** Scrolls to what was just copied into the note. Returns the ref for the note's scroll container. */
export function usePasteScroll(sessionId: string, documentId: string, ready: boolean) {
  const ref = useRef<HTMLDivElement>(null)
  const isDue = useSession(
    sessionId,
    (session) =>
      session?.ui.pending_paste_scroll_doc_id === documentId &&
      session.ui.pending_reload_doc_id !== documentId,
  )
  const position = useSession(sessionId, (session) => session?.ui.pending_paste_scroll_position)

  useEffect(() => {
    if (!ready || !isDue) return undefined
    const scroll = () => {
      const container = ref.current
      container?.scrollTo({
        top: position === 'top' ? 0 : offsetOfCopiedContent(container),
        behavior: 'smooth',
      })
      useAppStore
        .getState()
        .setSessionV2Ui(sessionId, { pending_paste_scroll_doc_id: null, pending_paste_scroll_position: null })
    }
    // The node views take a frame to render
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(scroll)
    })
    return () => cancelAnimationFrame(frame)
  }, [ready, isDue, position, sessionId])
  return ref
}

/** Lab results are merged into the note's lab table. Everything else is appended. */
function offsetOfCopiedContent(container: HTMLElement): number {
  const table = container.querySelector('.lab-result-table')
  if (!table) return container.scrollHeight
  const { top, height } = (
    [...table.querySelectorAll('.lab-result-row')].at(-1) ?? table
  ).getBoundingClientRect()
  const margin = Math.max(0, (container.clientHeight - height) / 2)
  return container.scrollTop + top - container.getBoundingClientRect().top - margin
}
