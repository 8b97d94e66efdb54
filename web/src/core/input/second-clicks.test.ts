import { expect, it } from 'vitest'
import { ignoreSecondClicks } from './second-clicks'

it('ignores the second click of a double click, except in text and on what is meant to repeat', () => {
  ignoreSecondClicks()
  document.body.innerHTML = `<button></button><li></li><nav data-repeats><button></button></nav><input />
    <div contenteditable="true"><p></p><span contenteditable="false"><button></button></span></div>`
  const types = ['pointerdown', 'mousedown', 'click']
  const doubleClick = (selector: string, clientX: number) => {
    const element = document.querySelector(selector)!
    const seen: string[] = []
    for (const type of types) element.addEventListener(type, () => seen.push(type))
    for (const detail of [1, 2])
      for (const type of types)
        element.dispatchEvent(new MouseEvent(type, { detail, clientX, bubbles: true, cancelable: true }))
    return seen
  }
  for (const [index, selector] of ['body > button', 'span button', 'li'].entries())
    expect(doubleClick(selector, index * 50), selector).toEqual(types)
  for (const [index, selector] of ['nav button', 'input', 'p'].entries())
    expect(doubleClick(selector, index * 50), selector).toEqual([...types, ...types])
})
