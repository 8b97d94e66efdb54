import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { HostEnvironment } from '../environment.ts'

/** An installed program's application folder is inside its archive, so a clinic puts host.env among the resources. */
export function readHostEnv({ folders }: HostEnvironment): Map<string, string> {
  return new Map(
    [folders.app, folders.resources].flatMap((folder) => [...readEnvFile(join(folder, 'host.env'))]),
  )
}

/** Reads KEY=VALUE lines; "#" begins a comment line, and quotes around a value are dropped. */
export function readEnvFile(path: string): Map<string, string> {
  const values = new Map<string, string>()
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch {
    return values // the file is optional
  }
  for (const line of text.split('\n').map((l) => l.trim())) {
    const equals = line.indexOf('=')
    if (!line || line.startsWith('#') || equals < 0) continue
    const key = line.slice(0, equals).trim()
    const value = line
      .slice(equals + 1)
      .trim()
      .replace(/^["']/, '')
      .replace(/["']$/, '')
    if (key) values.set(key, value)
  }
  return values
}
