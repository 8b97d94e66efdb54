/*
 * Shows three limits of drawingResolution at work: twice the screen's density, the ceiling of 4,
 * and the canvas side, 16384 / 32768 = 0.5.
 */
import { expect, it } from 'vitest'
import { drawingResolution } from './pdf-pages'

it.each([
  ['an A4 page on a plain screen', 842, 1, 2],
  ['an A4 page on a very dense screen', 842, 3, 4],
  ['a rhythm strip that would exceed the largest canvas', 32_768, 2, 0.5],
])('draws %s', (_, height, devicePixelRatio, resolution) => {
  expect(drawingResolution(595, height, devicePixelRatio)).toBe(resolution)
})
