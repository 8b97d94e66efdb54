/*
 * Checks how a file's bytes become text and how plain text keeps its line breaks.
 */
import { expect, it } from 'vitest'
import { decodeHtml, withItsLines } from './record-files'

// The lone µ byte is invalid UTF-8, so windows-1252 is used. In the second case the valid µ
// settles on UTF-8, and the damaged byte stays a replacement character.
it.each([
  ['an older encoding', Buffer.from('5 µg', 'latin1'), '5 µg'],
  [
    'UTF-8 with a damaged character',
    Buffer.concat([Buffer.from('5 µg, 37 '), Buffer.of(0xb0)]),
    '5 µg, 37 \uFFFD',
  ],
])('reads HTML in %s', (_, bytes, text) => {
  expect(decodeHtml(bytes)).toBe(text)
})

it('keeps the lines of a plain text, and leaves HTML as it is', () => {
  const [text, html] = ['Stop warfarin if INR > 4\nDigoxin 0.25 mg', '<p>Stop\nwarfarin</p>']
  expect(withItsLines(text)).toBe(`<div style="white-space: pre-wrap">${text}</div>`)
  expect(withItsLines(html)).toBe(html)
})
