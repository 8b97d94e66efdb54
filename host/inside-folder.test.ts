import { expect, it, vi } from 'vitest'
import { resolveInside } from './inside-folder.ts'

vi.mock('node:path', async (original) => (await original<typeof import('node:path')>()).win32)

it.each([
  ['session/1.html', 'C:\\app\\out\\session\\1.html'],
  ['.', 'C:\\app\\out'],
  ['../out-of-it', null],
  ['..\\..\\secret.txt', null],
  ['D:/secret.txt', null],
  ['//server/share/secret.txt', null],
])('on Windows %s resolves to %s', (name, path) => {
  expect(resolveInside('C:/app/out', name)).toBe(path)
})
