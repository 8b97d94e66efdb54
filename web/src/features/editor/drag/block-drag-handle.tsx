/*
 * Shows a grip button beside the block under the pointer and turns a press on it into a drag.
 * React only mounts the button, in the body; connectHandle then shows, hides and places it
 * directly through the DOM. Two variables carry the state: `target` is the block that the button
 * belongs to, and `endPress` is set during a press and keeps hovering, scrolling and updates from
 * moving the button. Enough movement starts a BlockDrag, and the release drops it.
 */
import type { Editor } from '@tiptap/core'
import { GripVertical } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { useLatest } from '@/core/ui'
import { findScrollContainer } from '../popups'
import { BlockDrag } from './block-drag'
import { findDragTarget, handlePosition, type DragTarget } from './drag-target'

const DRAG_THRESHOLD = 4

/** The drag handle beside the section or heading under the pointer. */
export function BlockDragHandle({ editor, onMoved }: { editor: Editor; onMoved: () => void }) {
  const ref = useRef<HTMLButtonElement>(null)
  const latestOnMoved = useLatest(onMoved)
  // The callback is read through a ref because the parent may pass a new function at each render.
  // As a dependency it would reconnect the handle, and the cleanup would cancel a running drag.
  useEffect(
    () =>
      editor.isDestroyed ? undefined : connectHandle(editor, ref.current!, () => latestOnMoved.current()),
    [editor, latestOnMoved],
  )
  return createPortal(
    <button
      ref={ref}
      type="button"
      hidden
      tabIndex={-1}
      aria-label="Drag to move"
      data-editor-popup
      className="fixed z-30 grid h-5 w-3.5 cursor-grab touch-none place-items-center rounded-xs text-ink-faint hover:bg-hover hover:text-ink"
    >
      <GripVertical className="size-3.5" />
    </button>,
    document.body,
  )
}

function connectHandle(editor: Editor, handle: HTMLElement, onMoved: () => void): () => void {
  const root = editor.view.dom
  const scroller = findScrollContainer(root)
  let target: DragTarget | undefined
  /** Set from the press on the handle until its release. */
  let endPress: (() => void) | undefined

  // Keeps `target` and the button's visibility in step: without an argument, with a detached
  // anchor, in a read-only editor or without a position, the target is cleared and the button
  // hidden.
  const pointAt = (next?: DragTarget) => {
    const position = next?.anchor.isConnected && editor.isEditable ? handlePosition(next.anchor) : undefined
    target = position && next
    handle.hidden = !position
    if (position) Object.assign(handle.style, { top: `${position.top}px`, left: `${position.left}px` })
  }
  const hide = () => endPress || pointAt()

  const onPress = (press: PointerEvent) => {
    const pressed = target
    // A second pointer cannot start another drag while the first press lasts.
    if (press.button !== 0 || !pressed || endPress || !editor.isEditable) return
    press.preventDefault()
    try {
      handle.setPointerCapture(press.pointerId)
    } catch {
      // The window's listeners track the pointer even without pointer capture
    }
    const following = new AbortController()
    const follow = (
      type: 'pointermove' | 'pointerup' | 'pointercancel',
      listener: (event: PointerEvent) => void,
    ) =>
      window.addEventListener(type, (event) => event.pointerId === press.pointerId && listener(event), {
        signal: following.signal,
      })
    let drag: BlockDrag | undefined
    let hasLeftPress = false

    // Shared by release, cancel and unmount. After a drop, the call to cancel does nothing. Once
    // the pointer has left the press, the button's old place may be wrong, so it is hidden; a
    // plain click leaves it where it is.
    endPress = () => {
      following.abort()
      drag?.cancel()
      endPress = undefined
      handle.style.opacity = ''
      if (hasLeftPress) pointAt()
    }
    follow('pointermove', ({ clientX: x, clientY: y }) => {
      // An offset of 3 and 2 pixels is about 3.6 and still a click; 3 and 3 is about 4.2 and
      // starts the drag. The flag is set even if the start fails, so it is tried once per press.
      if (!hasLeftPress && Math.hypot(x - press.clientX, y - press.clientY) >= DRAG_THRESHOLD) {
        hasLeftPress = true
        drag = BlockDrag.start(editor, pressed, { x: press.clientX, y: press.clientY })
        if (drag) handle.style.opacity = '0'
      }
      drag?.moveTo({ x, y })
    })
    follow('pointerup', () => {
      // The drop must come before endPress, which would otherwise cancel the drag and move
      // nothing.
      const isMoved = drag?.drop()
      endPress?.()
      if (isMoved) onMoved()
    })
    follow('pointercancel', () => endPress?.())
  }

  const listening = new AbortController()
  const options = { signal: listening.signal }
  const hoverArea = scroller as HTMLElement
  hoverArea.addEventListener(
    'pointermove',
    ({ target: under, clientX, clientY }) => {
      if (!endPress && under !== handle && under instanceof Element)
        pointAt(findDragTarget(root, under, clientX, clientY))
    },
    options,
  )
  // The button lies in the body, so going from the text to it can leave this area. That must not
  // hide it.
  hoverArea.addEventListener(
    'pointerleave',
    ({ relatedTarget }) => handle.contains(relatedTarget as Node | null) || hide(),
    options,
  )
  handle.addEventListener(
    'pointerleave',
    ({ relatedTarget }) => scroller.contains(relatedTarget as Node | null) || hide(),
    options,
  )
  handle.addEventListener('pointerdown', onPress, options)
  // Scroll events of inner containers do not bubble, hence the capture. The button is fixed to the
  // window and would stay behind while the text moves.
  window.addEventListener('scroll', hide, { ...options, capture: true })

  // Measures in the frame, where the layout is due anyway, and not after each keystroke
  let frame = 0
  const onUpdate = () => {
    cancelAnimationFrame(frame)
    if (target) frame = requestAnimationFrame(() => endPress || pointAt(target))
  }
  editor.on('update', onUpdate)

  return () => {
    // Cancels a running drag too, so that its page style and key listener do not outlive the
    // handle.
    endPress?.()
    listening.abort()
    cancelAnimationFrame(frame)
    editor.off('update', onUpdate)
  }
}
