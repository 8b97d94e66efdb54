/*
 * Runs raw stored widths through sanitizing and fitting, then compares the resulting pixels in
 * column order.
 */
import { expect, it } from 'vitest'
import { fitColumnWidths, sanitizeColumnWidths } from './column-widths'

// In the resize case, a keeps 100 and the slack of 300 doubles the other 300 pixels, so b and c
// become 200 and 400.
it.each([
  ['shares the rest among columns without a width', 'abc', { a: 200 }, 500, undefined, [200, 150, 150]],
  ['never shrinks a table that overflows', 'abc', { a: 200 }, 300, undefined, [200, 60, 60]],
  ['corrects the rounding from the first column', 'ab', { a: 100, b: 100 }, 301, undefined, [150, 151]],
  ['leaves the column that is being resized', 'abc', { a: 100, b: 100, c: 200 }, 700, 'a', [100, 200, 400]],
  ['only rounds without room', 'ab', { a: '99.6px', b: -5 }, 0, undefined, [100, 60]],
])('%s', (_name, keys, stored, available, protectedKey, widths) => {
  const fitted = fitColumnWidths({
    keys: keys.split(''),
    stored: sanitizeColumnWidths(stored),
    available,
    protectedKey,
  })
  expect(Object.values(fitted)).toEqual(widths)
})
