/*
 * Tests the search for a free position on plain boxes, then the watcher that applies it on a small
 * page with stubbed geometry.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { keepToastsOffControls, leastCoveringShift } from './toast-placement'

/**
 * Spans the full width of the stack, so only moving down can clear it.
 */
const field = (y: number, height = 30) => ({ x: 500, y, width: 500, height })
/**
 * Starts at 960. The stack ends at 1000, so a sidestep of 64 plus the margin of 6 ends at 942 and
 * clears it.
 */
const rowButton = (y: number) => ({ x: 960, y, width: 28, height: 28 })

test.each([
  ['stays where it covers nothing', [field(100)], { left: 0, down: 0 }],
  ['moves down to the nearest gap', [field(200)], { left: 0, down: 36 }],
  ['skips a gap that is too small', [field(200), field(280)], { left: 0, down: 116 }],
  ['steps aside for the buttons at the end of rows', [210, 260, 310].map(rowButton), { left: 64, down: 0 }],
  ['stays clear of the footer when there is no gap', [field(100, 480)], { left: 0, down: 336 }],
])('the toast stack %s', (_title, controls, shift) => {
  // The room to move is 660 - 64 - 200 - 60 = 336. A field from 200 to 230 needs a shift of 230 +
  // 6 - 200 = 36, and the gap of 50 between two fields is less than the 72 that the stack needs
  // with its margins.
  expect(leastCoveringShift({ x: 644, y: 200, width: 356, height: 60 }, controls, 660)).toEqual(shift)
})

test('a lasting toast leaves a control that comes under it, except while a note is edited', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  document.body.innerHTML = `
    <section>
      <ol data-sonner-toaster data-y-position="top" style="margin: 0px"><li data-sonner-toast data-visible="true"></li></ol>
    </section>
    <div contenteditable></div>
    <button></button>`
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
  const [stack, button] = [find('ol'), find('button')]
  Object.defineProperty(find('li'), 'offsetHeight', { value: 60 })
  // Follows the margin that the watcher sets, so a shift moves the measured box too.
  stack.getBoundingClientRect = () => new DOMRect(644, 200 + parseFloat(stack.style.marginTop), 356, 0)
  document.elementsFromPoint = () => [button]
  keepToastsOffControls(find('section'))

  button.getBoundingClientRect = () => DOMRect.fromRect(field(200))
  const shiftAfterClickOn = (element: HTMLElement) => {
    element.click()
    vi.runAllTimers()
    return stack.style.marginTop
  }
  // The editor is clicked first, while the stack still covers the button, to show that this click
  // schedules no move.
  expect(shiftAfterClickOn(find('[contenteditable]'))).toBe('0px')
  expect(shiftAfterClickOn(button)).toBe('36px')
})
