/**
 * Makes the container draggable by its handle, within the window. Buttons and elements marked `data-no-drag`
 * don't start a drag. Returns the clean-up function.
 */
export function makeDraggable(container: HTMLElement, handle: HTMLElement): () => void {
  const removal = new AbortController()
  const { signal } = removal
  let grip: { x: number; y: number } | null = null

  const press = (event: PointerEvent) => {
    const target = event.target as Element
    if (event.button !== 0 || target.closest('button, [data-no-drag]')) return
    const { left, top } = container.getBoundingClientRect()
    grip = { x: event.clientX - left, y: event.clientY - top }
    handle.setPointerCapture(event.pointerId)
    moveTo(container, left, top)
  }
  const move = (event: PointerEvent) => {
    if (grip) moveTo(container, event.clientX - grip.x, event.clientY - grip.y)
  }
  const release = () => {
    grip = null
  }

  handle.addEventListener('pointerdown', press, { signal })
  handle.addEventListener('pointermove', move, { signal })
  handle.addEventListener('pointerup', release, { signal })
  handle.addEventListener('pointercancel', release, { signal })
  return () => removal.abort()
}

/**
 * After a drag the container is anchored at its top left corner, so a larger view could overflow the window.
 */
export function keepInWindow(container: HTMLElement): void {
  if (!('moved' in container.dataset)) return
  const { left, top } = container.getBoundingClientRect()
  moveTo(container, left, top)
}

function moveTo(container: HTMLElement, left: number, top: number): void {
  const { width, height } = container.getBoundingClientRect()
  const within = (value: number, room: number) => Math.max(0, Math.min(value, room))
  container.style.left = `${within(left, window.innerWidth - width)}px`
  container.style.top = `${within(top, window.innerHeight - height)}px`
  container.dataset['moved'] = ''
  container.style.right = 'auto'
  container.style.bottom = 'auto'
}
