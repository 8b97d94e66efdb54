import { resolve, sep } from 'node:path'

/**
 * Resolves an untrusted name against the folder; null if the result is outside it (on Windows, also on another drive).
 */
export function resolveInside(folder: string, name: string): string | null {
  const root = resolve(folder)
  const path = resolve(root, name)
  return path === root || path.startsWith(root + sep) ? path : null
}
