/*
 * Checks eviction and lookup in the file store: the eleventh file pushes out the first, and links
 * are trimmed.
 */
import { expect, it } from 'vitest'
import { downloadFile, getFile, storeFile } from './generated-files'

it('keeps the ten newest files, also when they share a name', () => {
  const files = Array.from({ length: 11 }, () => ({ name: 'plan.pdf', blob: new Blob() }))
  const [oldest, next] = files.map(storeFile)
  expect(downloadFile(oldest!)).toBe(false)
  expect(getFile(` ${next} `)).toBe(files[1])
})
