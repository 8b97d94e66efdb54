/*
 * Sends Enter, space and an arrow key to buttons, fields and editable text, and checks which
 * presses get past the guard on the window.
 */
import { expect, it, vi } from 'vitest'
import { ignoreHeldKeys } from './held-keys'

it('presses a control once for a held key, which still adds text to a field', () => {
  ignoreHeldKeys()
  document.body.innerHTML = `<button></button><input /><textarea></textarea>
    <div contenteditable="true"><p></p><span contenteditable="false"><i></i></span></div>`
  // True only if the press got to the element and kept its default action, since the guard takes
  // away both.
  const reached = (selector: string, key: string, repeat = true) => {
    const element = document.querySelector(selector)!
    const onKeyDown = vi.fn()
    element.addEventListener('keydown', onKeyDown)
    const event = new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true })
    element.dispatchEvent(event)
    return onKeyDown.mock.calls.length > 0 && !event.defaultPrevented
  }
  expect(reached('button', 'Enter', false)).toBe(true)
  expect(['button', 'input', 'i'].map((one) => reached(one, 'Enter'))).toEqual([false, false, false])
  expect(['textarea', 'p'].map((one) => reached(one, 'Enter'))).toEqual([true, true])
  // A space is text in a one-line input, where a held Enter is not.
  expect(['button', 'input', 'p'].map((one) => reached(one, ' '))).toEqual([false, true, true])
  expect(reached('button', 'ArrowDown')).toBe(true)
})
