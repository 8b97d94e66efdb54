import { expect, it } from 'vitest'
import { decodeHtml } from './record-files'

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
