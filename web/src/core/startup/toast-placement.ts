// What lies under the toasts differs by page, dialog and scroll position, so the stack moves from its default position
// to the nearest gap between controls. After that it only moves when it has come to cover one, and never from under
// the pointer.

/** What a page says in place of its content, such as that it could not be loaded. */
const NOTICE_TEXTS = '[role=status] > :is(h2, p)'
const CONTROLS = `button, a[href], input, textarea, select, [role=tab], [role=slider], ${NOTICE_TEXTS}`
/** How far the stack may move left: just enough to clear the buttons at the end of a row. */
const SIDESTEP = 64
/** A lasting toast outlives the screen it came on, so it stays clear of where the next one may have its footer. */
const FOOTER_HEIGHT = 64
const MARGIN = 6
const STEP = 4
/** The toaster's own distance between two toasts. */
const TOAST_GAP = 14
/** When to look again after an action: once the next screen is drawn, and once its data has probably loaded. */
const RECHECK_MS = [300, 1500]

type Box = Pick<DOMRect, 'x' | 'y' | 'width' | 'height'>

/** The share of the control that lies under the stack or its margin. */
function coveredShare(control: Box, stack: Box): number {
  const along = (start: 'x' | 'y', size: 'width' | 'height') => {
    const from = Math.max(control[start], stack[start] - MARGIN)
    const to = Math.min(control[start] + control[size], stack[start] + stack[size] + MARGIN)
    return Math.max(0, to - from) / control[size]
  }
  return along('x', 'width') * along('y', 'height')
}

const coveredTotal = (controls: Box[], stack: Box) =>
  controls.reduce((sum, control) => sum + coveredShare(control, stack), 0)

/** The highest position that covers no control, or else the one that covers least. Never up: the bars are there. */
export function leastCoveringShift(stack: Box, controls: Box[], windowHeight: number) {
  let best = { left: 0, down: 0 }
  let leastCovered = Infinity
  const room = windowHeight - FOOTER_HEIGHT - stack.y - stack.height
  for (let down = 0; down <= room && leastCovered > 0; down += STEP)
    for (const left of [0, SIDESTEP]) {
      const moved = { ...stack, x: stack.x - left, y: stack.y + down }
      const covered = coveredTotal(controls, moved)
      if (covered >= leastCovered) continue
      leastCovered = covered
      best = { left, down }
    }
  return best
}

/** The controls right of `minX` that can be clicked now: not scrolled away, and not behind a dialog. */
function reachableControls(stack: HTMLElement, minX: number): Box[] {
  return Array.from(document.querySelectorAll(CONTROLS)).flatMap((control) => {
    const box = control.getBoundingClientRect()
    if (!box.width || !box.height || box.right < minX) return []
    const front = document
      .elementsFromPoint(box.x + box.width / 2, box.y + box.height / 2)
      .find((element) => !stack.contains(element))
    return front && control.contains(front) ? [box] : []
  })
}

function place(stack: HTMLElement): void {
  if (stack.matches(':hover')) return
  const toasts = stack.querySelectorAll<HTMLElement>('[data-sonner-toast][data-visible=true]')
  const height = Array.from(toasts).reduce((sum, toast) => sum + toast.offsetHeight + TOAST_GAP, -TOAST_GAP)
  const { x, y, width } = stack.getBoundingClientRect()
  const { marginTop, marginRight } = getComputedStyle(stack)
  const home = { x: x + parseFloat(marginRight), y: y - parseFloat(marginTop), width, height }
  const controls = reachableControls(stack, home.x - SIDESTEP - MARGIN)
  const fits = y + height <= innerHeight - FOOTER_HEIGHT
  if (fits && coveredTotal(controls, { x, y, width, height }) === 0) return
  const { left, down } = leastCoveringShift(home, controls, innerHeight)
  stack.style.margin = `${down}px ${left}px 0 0`
}

/** Watches the toaster for as long as it is on the page. */
export function keepToastsOffControls(toaster: HTMLElement | null): void {
  if (!toaster) return
  const findStack = () => toaster.querySelector<HTMLElement>('[data-sonner-toaster][data-y-position=top]')
  const placeStack = () => {
    const stack = findStack()
    if (stack) place(stack)
  }
  new MutationObserver((changes) => {
    if (changes.some(({ addedNodes }) => addedNodes.length > 0)) placeStack()
  }).observe(toaster, { childList: true, subtree: true })
  placeStack()

  // A notice can come long after the action that failed
  const hasNotice = (node: Node) =>
    node instanceof Element && (node.matches(NOTICE_TEXTS) || !!node.querySelector(NOTICE_TEXTS))
  new MutationObserver((changes) => {
    if (findStack() && changes.some(({ addedNodes }) => [...addedNodes].some(hasNotice))) placeStack()
  }).observe(document.body, { childList: true, subtree: true })

  // A lasting toast stays while the doctor goes to another tab or page, whose controls are elsewhere
  const listening = new AbortController()
  let timers: ReturnType<typeof setTimeout>[] = []
  const recheck = ({ target }: Event) => {
    if (!toaster.isConnected) return listening.abort()
    // A note is full of fields, and the toast would jump at every step through them
    if (target instanceof Element && target.closest('[contenteditable]')) return
    timers.forEach(clearTimeout)
    timers = findStack() ? RECHECK_MS.map((delay) => setTimeout(placeStack, delay)) : []
  }
  for (const type of ['click', 'focusin', 'resize'])
    window.addEventListener(type, recheck, { capture: true, signal: listening.signal })
}
