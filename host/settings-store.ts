import { readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../common/is-record.ts'
import { parseJson } from '../common/parse-json.ts'
import { retrySync, writeFileAtomically } from './atomic-file.ts'
import type { SettingsStore } from './contracts.ts'

/** The store that holds the tokens, the blob-store key and the notification and push entries. */
export const defaultStoreName = 'settings'

/** Stores small values in `<folder>/<name>.json`. */
export function createSettingsStore(folder: string, name: string): SettingsStore {
  const path = join(folder, `${name}.json`)

  function read(): Record<string, unknown> {
    let text: string
    try {
      text = retrySync(() => readFileSync(path, 'utf8'))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
      throw error
    }
    const values = parseJson(text)
    if (isRecord(values)) return values
    // Moves the corrupt file aside for recovery, since the next write would overwrite it.
    renameSync(path, `${path}.unreadable`)
    return {}
  }

  function write(values: Record<string, unknown>): void {
    writeFileAtomically(path, JSON.stringify(values, null, 2))
  }

  return {
    get: (key) => {
      const values = read()
      return Object.hasOwn(values, key) ? values[key] : undefined
    },
    set: (key, value) => write({ ...read(), [key]: value }),
    delete: (key) => {
      const { [key]: removed, ...rest } = read()
      if (removed !== undefined) write(rest)
    },
  }
}
