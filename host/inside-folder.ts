import { resolve, sep } from 'node:path'

/**
 * Where a name from outside leads from the folder; null when that lies outside of it. On Windows a name can also be
 * that of another drive.
 */
export function resolveInside(folder: string, name: string): string | null {
  const root = resolve(folder)
  const path = resolve(root, name)
  return path === root || path.startsWith(root + sep) ? path : null
}
