import { expect, test } from 'vitest'
import { leastCoveringShift } from './toast-placement'

const field = (y: number, height = 30) => ({ x: 500, y, width: 500, height })
const rowButton = (y: number) => ({ x: 960, y, width: 28, height: 28 })

test.each([
  ['stays where it covers nothing', [field(100)], { left: 0, down: 0 }],
  ['moves down to the nearest gap', [field(200)], { left: 0, down: 36 }],
  ['skips a gap that is too small', [field(200), field(280)], { left: 0, down: 116 }],
  ['steps aside for the buttons at the end of rows', [210, 260, 310].map(rowButton), { left: 64, down: 0 }],
  ['stays clear of the footer when there is no gap', [field(100, 480)], { left: 0, down: 336 }],
])('the toast stack %s', (_title, controls, shift) => {
  expect(leastCoveringShift({ x: 644, y: 200, width: 356, height: 60 }, controls, 660)).toEqual(shift)
})
