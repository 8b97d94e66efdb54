import { isInTextField } from './text-field'

const DOUBLE_CLICK_MS = 500
const SAME_SPOT_PX = 5
/** Fingers are less exact. */
const SAME_SPOT_TOUCH_PX = 20

/**
 * Only the first click of a double click counts, since it may have brought another control under the pointer. Text takes
 * them all unless the first was on a button, and so does what is marked `data-repeats`, such as a button that turns pages.
 */
export function ignoreSecondClicks(): void {
  /** The last press that was not ignored. */
  let last = { timeStamp: -Infinity, clientX: 0, clientY: 0 }
  let wasOnButton = false
  let isSecondPress = false
  const ignore = (event: MouseEvent) => {
    const { type, target, timeStamp, clientX, clientY } = event
    if (!(target instanceof Element)) return
    if (type === 'pointerdown') {
      const reach = (event as PointerEvent).pointerType === 'touch' ? SAME_SPOT_TOUCH_PX : SAME_SPOT_PX
      const isSameSpot = Math.hypot(clientX - last.clientX, clientY - last.clientY) < reach
      isSecondPress = isSameSpot && timeStamp - last.timeStamp < DOUBLE_CLICK_MS
    }
    const isOnButton = target.closest('button') !== null
    // The browser counts the clicks for the mouse events only, and those of the keyboard as none
    const isSecond = isSecondPress && (type.startsWith('pointer') || event.detail > 1)
    const isMeant = target.closest('[data-repeats]') || (!isOnButton && !wasOnButton && isInTextField(target))
    if (!isSecond || isMeant) {
      if (type === 'pointerdown') {
        last = event
        wasOnButton = isOnButton
      }
      return
    }
    event.stopPropagation()
    // A press on other text selects a word
    if (type === 'click' || (type === 'mousedown' && (isOnButton || wasOnButton))) event.preventDefault()
  }
  for (const type of ['pointerdown', 'pointerup', 'mousedown', 'click'] as const)
    window.addEventListener(type, ignore, true)
}
