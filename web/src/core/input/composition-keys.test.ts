/*
 * Counts the key presses that reach a field while the guard listens on the window.
 */
import { expect, it, vi } from 'vitest'
import { leaveKeysToComposition } from './composition-keys'

it.each([
  ['Enter', true, 0],
  ['Escape', true, 0],
  ['Enter', false, 1],
  ['a', true, 1],
])('passes on %s while composing (%s): %i times', (key, isComposing, times) => {
  // Each row adds one more listener to the window, which changes no count.
  leaveKeysToComposition()
  const field = document.body.appendChild(document.createElement('input'))
  const onKeyDown = vi.fn()
  field.addEventListener('keydown', onKeyDown)
  field.dispatchEvent(new KeyboardEvent('keydown', { key, isComposing, bubbles: true }))
  expect(onKeyDown).toHaveBeenCalledTimes(times)
})
