import { isInTextField } from './text-field'

const DOUBLE_CLICK_MS = 500
const SAME_SPOT_PX = 5

/**
 * Only the first click of a double click counts, since it may have brought another control under the pointer. Text takes
 * them all, and so does what is marked `data-repeats`, such as a button that turns pages.
 */
export function ignoreSecondClicks(): void {
  let last = { timeStamp: -Infinity, clientX: 0, clientY: 0 }
  let isSecondPress = false
  const ignore = (event: MouseEvent) => {
    const { type, target, timeStamp, clientX, clientY } = event
    // The browser counts the clicks for the mouse events only
    if (type === 'pointerdown') {
      const isSameSpot = Math.hypot(clientX - last.clientX, clientY - last.clientY) < SAME_SPOT_PX
      isSecondPress = isSameSpot && timeStamp - last.timeStamp < DOUBLE_CLICK_MS
      last = event
    }
    const isSecond = type.startsWith('pointer') ? isSecondPress : event.detail > 1
    if (!isSecond || !(target instanceof Element) || target.closest('[data-repeats]')) return
    const isOnButton = target.closest('button') !== null
    if (!isOnButton && isInTextField(target)) return
    event.stopPropagation()
    // A press on other text selects a word
    if (type === 'click' || (type === 'mousedown' && isOnButton)) event.preventDefault()
  }
  for (const type of ['pointerdown', 'pointerup', 'mousedown', 'click'] as const)
    window.addEventListener(type, ignore, true)
}
