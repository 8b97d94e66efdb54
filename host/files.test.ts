import { mkdtempSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import type { Reporting } from './contracts.ts'
import { createLogFile } from './log-files.ts'
import { createSettingsStore } from './settings-store.ts'
import { silentReporting } from './testing.ts'

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, readFileSync: vi.fn(fs.readFileSync), renameSync: vi.fn(fs.renameSync) }
})

let folder: string
beforeEach(() => {
  folder = join(mkdtempSync(join(tmpdir(), 'host-files-')), 'made-when-needed')
})

it('settings are readable only by the user, and a write preserves the other keys', () => {
  const store = createSettingsStore(folder, 'prefs')
  expect(store.get('a')).toBeUndefined()
  store.set('a', 1)
  createSettingsStore(folder, 'prefs').set('b', { c: [true] })
  store.delete('missing')
  store.delete('a')
  expect([store.get('a'), store.get('b'), store.get('toString')]).toEqual([
    undefined,
    { c: [true] },
    undefined,
  ])
  expect(readdirSync(folder)).toEqual(['prefs.json'])
  expect(statSync(join(folder, 'prefs.json')).mode & 0o777).toBe(0o600)
})

it('settings are saved even if a virus scanner locks the file for a second', () => {
  const store = createSettingsStore(folder, 'prefs')
  const held = (code: string) => () => {
    throw Object.assign(new Error(code), { code })
  }
  const unlocked = vi.mocked(renameSync).getMockImplementation()!
  const until = performance.now() + 1000
  vi.mocked(renameSync).mockImplementation((...paths) =>
    performance.now() < until ? held('EPERM')() : unlocked(...paths),
  )
  store.set('a', 1)
  vi.mocked(renameSync).mockImplementationOnce(held('ENOSPC'))
  expect(() => store.set('a', 2)).toThrow('ENOSPC')
  vi.mocked(readFileSync).mockImplementationOnce(held('EBUSY'))
  expect([store.get('a'), readdirSync(folder)]).toEqual([1, ['prefs.json']])
})

it('a corrupt settings file is moved aside, not overwritten', () => {
  const store = createSettingsStore(folder, 'prefs')
  store.set('a', 1)
  writeFileSync(join(folder, 'prefs.json'), '{"a": 1')
  expect(store.get('a')).toBeUndefined()
  store.set('b', 2)
  expect(store.get('b')).toBe(2)
  expect(readFileSync(join(folder, 'prefs.json.unreadable'), 'utf8')).toBe('{"a": 1')
})

it('a log writes one line per entry, even with line breaks in the message, and never throws', () => {
  const recordBreadcrumb = vi.fn<Reporting['recordBreadcrumb']>()
  const write = createLogFile({
    folder,
    name: 'overlay-helper.log',
    breadcrumbs: { reporting: { ...silentReporting, recordBreadcrumb }, category: 'overlay' },
  })
  write('started', { port: 1 })
  write('plain\n[2000-01-01] forged')
  const circular: Record<string, unknown> = {}
  circular['self'] = circular
  write('odd', circular)
  const lines = readFileSync(join(folder, 'overlay-helper.log'), 'utf8').trimEnd().split('\n')
  expect(lines).toHaveLength(3)
  expect(lines[0]).toMatch(/^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] started \{"port":1\}$/)
  expect(recordBreadcrumb).toHaveBeenNthCalledWith(1, 'overlay', 'started', { port: 1 })
})
