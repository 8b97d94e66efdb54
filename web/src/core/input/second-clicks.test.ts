/*
 * Plays double clicks, timed series and taps against one guard and checks which events reach their
 * target. The guard is installed once and remembers its last accepted press from test to test, so
 * each test begins far from the spot where the one before it ended.
 */
import { beforeAll, expect, it } from 'vitest'
import { ignoreSecondClicks } from './second-clicks'

const types = ['pointerdown', 'mousedown', 'click']
beforeAll(ignoreSecondClicks)

it('ignores the second click of a double click, except in text and on what is meant to repeat', () => {
  document.body.innerHTML = `<button></button><li></li><nav data-repeats><button></button></nav><input />
    <div contenteditable="true"><p></p><span contenteditable="false"><button></button></span></div>`
  const doubleClick = (selector: string, clientX: number) => {
    const element = document.querySelector(selector)!
    const seen: string[] = []
    for (const type of types) element.addEventListener(type, () => seen.push(type))
    for (const detail of [1, 2])
      for (const type of types)
        element.dispatchEvent(new MouseEvent(type, { detail, clientX, bubbles: true, cancelable: true }))
    return seen
  }
  // Elements are 50 px apart, well beyond the 5 px of one spot, so the first press on one is not
  // taken for a second press on the element before it.
  for (const [index, selector] of ['body > button', 'span button', 'li'].entries())
    expect(doubleClick(selector, index * 50), selector).toEqual(types)
  for (const [index, selector] of ['nav button', 'input', 'p'].entries())
    expect(doubleClick(selector, index * 50), selector).toEqual([...types, ...types])
})

/** The n-th click of a series, each 0.4 seconds after the last. Returns whether all of it had its effect. */
function clickInSeries(element: Element, n: number): boolean {
  // `every` stops at the first event that is swallowed, so an ignored press sends no mousedown or
  // click.
  return types.every((type) => {
    let isSeen = false
    element.addEventListener(type, () => (isSeen = true), { once: true })
    const event = new MouseEvent(type, { detail: n, clientX: 500, bubbles: true, cancelable: true })
    Object.defineProperty(event, 'timeStamp', { value: 1e6 + n * 400 })
    return element.dispatchEvent(event) && isSeen
  })
}

it('takes a click half a second after the last that counted, whatever was clicked in between', () => {
  document.body.innerHTML = '<button></button>'
  const button = document.querySelector('button')!
  // The second click comes 400 ms after the first and is ignored, which leaves the first as the
  // mark. The third is 800 ms after that mark and counts, although its `detail` is 3.
  expect([1, 2, 3, 4, 5].map((n) => clickInSeries(button, n))).toEqual([true, false, true, false, true])
})

it('ignores the second tap of a finger, which misses the spot of the first', () => {
  document.body.innerHTML = '<button></button>'
  const tap = (clientX: number) => {
    const options = { pointerType: 'touch', clientX, bubbles: true, cancelable: true }
    let isSeen = false
    document.body.addEventListener('pointerdown', () => (isSeen = true), { once: true })
    document.querySelector('button')!.dispatchEvent(new PointerEvent('pointerdown', options))
    return isSeen
  }
  // 18 px is within the 20 px allowed for touch. The third tap is measured from 1000, the last
  // that counted, and 40 px is another spot.
  expect([1000, 1018, 1040].map(tap)).toEqual([true, false, true])
})

it('ignores the second click if a button has brought a field under the pointer', () => {
  document.body.innerHTML = '<nav data-repeats><button></button></nav><input />'
  const [button, field] = document.querySelectorAll('button, input')
  // The field is pressed 400 ms after the button, so even text ignores it; at 800 ms it counts.
  expect([clickInSeries(button!, 11), clickInSeries(field!, 12), clickInSeries(field!, 13)]).toEqual([
    true,
    false,
    true,
  ])
})
