/*
 * Checks where a popup is placed, which part of the viewport counts as visible, and how the option
 * list treats rows, pointer moves, clicks and a resize. Placement is tested with plain numbers,
 * while the other tests render elements and, where a position matters, stub its rectangle.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { OptionListPopup } from '.'
import { placePopup } from './placement'
import { visibleBoundsOf } from './scroll-geometry'

// Also unmounts popups, which render into `document.body` and would otherwise turn up in the next
// test's queries.
afterEach(cleanup)

// The viewport is 1000 × 800 and the popup 200 wide. In the first case there are 800 - 700 - 12 =
// 88 px below and 680 - 12 = 668 above, so 300 px open upward. In the second, 388 below beats 376
// above, so 500 px open downward, limited to 388. In the third, left is held at 1000 - 8 - 200 =
// 792.
it.each([
  [
    'upward when there is more room above',
    { top: 680, bottom: 700, left: 10 },
    300,
    { bottom: 124, left: 10 },
  ],
  [
    'downward and limited when neither side fits',
    { top: 388, bottom: 400, left: 0 },
    500,
    { top: 404, left: 8, maxHeight: 388 },
  ],
  ['inside the right edge', { top: 0, bottom: 20, left: 950 }, 100, { top: 24, left: 792 }],
])('opens %s', (_name, anchor, height, placement) => {
  // `toEqual` ignores undefined properties, so the expected objects leave out the sides that are
  // not set.
  expect(
    placePopup(
      { ...anchor, right: anchor.left + 40 },
      { width: 200, height },
      { width: 1000, height: 800 },
      'left',
    ),
  ).toEqual(placement)
})

it('ignores the toolbar of a note in another tab, where a popup belongs to the one on screen', () => {
  const note = '<div style="overflow-y: auto"><div data-sticky-header><button></button></div></div>'
  render(<div style={{ overflowY: 'auto' }} dangerouslySetInnerHTML={{ __html: note + note }} />)
  for (const header of document.querySelectorAll('[data-sticky-header]'))
    header.getBoundingClientRect = () => new DOMRect(0, 165, 700, 40)
  // The button's own toolbar contains it and doesn't count. Taking the first note's toolbar for
  // one of the outer container would give 205.
  expect(visibleBoundsOf(screen.getAllByRole('button')[1]!).top).toBe(0)
})

it('pins the typed row, ignores a resting pointer, and closes on a resize', () => {
  const handlers = { onSelect: vi.fn(), onHover: vi.fn(), onDismiss: vi.fn() }
  const items = [
    { key: 'a', label: 'Aspirin', group: 'Tablets' },
    { key: 'b', label: 'Atenolol', group: 'Tablets' },
    { key: 'typed', label: 'A', typed: true },
    { key: 'c', label: 'After' },
  ]
  render(<OptionListPopup anchorRef={{ current: document.body }} items={items} index={0} {...handlers} />)
  const options = screen.getAllByRole('option')
  expect([...screen.getAllByText('Tablets'), ...options].map(({ textContent }) => textContent)).toEqual([
    'Tablets',
    'Aspirin',
    'Atenolol',
    'Add “A” as typed',
  ])
  // The list opens under the pointer, which then moves to the next row, and twitches while the doctor types
  const moveTo = (index: number, clientY: number) => fireEvent.mouseMove(options[index]!, { clientY })
  // The first two moves, 2 px apart, must not count, but the jump to 40 must. After the key press,
  // 2 px must not count again.
  moveTo(2, 5)
  moveTo(2, 7)
  moveTo(1, 40)
  fireEvent.keyDown(document.body, { key: '1' })
  moveTo(2, 42)
  fireEvent.click(options[2]!)
  fireEvent(window, new Event('resize'))
  // Each inner array holds the arguments of one call. The typed row is selected by its index in
  // `items`, and `onDismiss` gets no arguments.
  expect([handlers.onHover.mock.calls, handlers.onSelect.mock.calls, handlers.onDismiss.mock.calls]).toEqual([
    [[1]],
    [[2]],
    [[]],
  ])
})
