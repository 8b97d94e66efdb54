/*
 * Pins the exact text canonicalJson writes for awkward values, and checks the hash built from two
 * 32-bit halves against a plain BigInt version.
 */
import { expect, it } from 'vitest'
import { canonicalJson, fnv1a64Hex } from './canonical-json.ts'

// Keys sort as strings, so "10" comes before "9" and "B" before "a".
it.each([
  [{ b: 1, a: { d: null, c: undefined } }, '{"a":{"d":null},"b":1}'],
  [{ 10: 1, 9: 2, a: 3, B: 4 }, '{"10":1,"9":2,"B":4,"a":3}'],
  [[undefined, 'a "b"', Number.NaN], '[null,"a \\"b\\"",null]'],
  [undefined, 'null'],
])('writes %j as %s', (value, text) => {
  expect(canonicalJson(value)).toBe(text)
})

it('hashes like FNV-1a computed with 64-bit integers', () => {
  const reference = (text: string) =>
    new TextEncoder()
      .encode(text)
      .reduce((hash, byte) => BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n), 0xcbf29ce484222325n)
      .toString(16)
      .padStart(16, '0')
  expect(fnv1a64Hex('a')).toBe('af63dc4c8601ec8c')
  // Length 0 hashes no bytes, so both sides must return the starting value, cbf29ce484222325.
  for (let length = 0; length < 200; length++) {
    const text = '5 µg बुखार 🙂'.repeat(length)
    expect(fnv1a64Hex(text)).toBe(reference(text))
  }
})
