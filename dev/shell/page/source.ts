// The scripts injected into every page before its own, as source text for DevTools.
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'

const read = (name: string) => readFileSync(new URL(name, import.meta.url), 'utf8')

/** The names of the preload's isolated world, and of the binding that it uses to call the host. */
export const isolatedWorldName = 'Electron Isolated Context'
export const bindingName = '__shell'

export function pageScripts(preloadPath: string | undefined, argv: readonly string[], staysVisible: boolean) {
  const [toPage, toIsolated] = [JSON.stringify(randomUUID()), JSON.stringify(randomUUID())]
  const preload = preloadPath
    ? `function (require, module, exports, process) {${readFileSync(preloadPath, 'utf8')}\n}`
    : 'null'
  const info = JSON.stringify({
    platform: process.platform,
    arch: process.arch,
    env: {},
    argv,
    versions: process.versions,
    staysVisible,
  })
  const link = read('link.js')
  return {
    page: `(() => {${link}\n${read('page-world.js')}\npageWorld(${toIsolated}, ${toPage}, ${staysVisible}) })()`,
    isolated: `(() => {${link}\n${read('isolated-world.js')}
      isolatedWorld(${toPage}, ${toIsolated}, ${bindingName}, ${info}, ${preload}) })()`,
  }
}
