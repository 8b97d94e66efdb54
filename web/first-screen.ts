import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Plugin } from 'vite'

/** Every start leads to one of the session pages. */
const firstPage = '/features/session/index.ts'

/**
 * Writes down the scripts that must load before the first screen shows: the entry, the session page, and all that
 * they import statically. dev/first-screen-size.mjs checks their size.
 */
export function firstScreenReport(reportFile: string): Plugin {
  return {
    name: 'first-screen-report',
    // A release is built elsewhere, and must not replace the report on the build that is checked
    apply: (_config, { command, mode }) => command === 'build' && mode === 'development',
    writeBundle(_options, bundle) {
      if (!bundle['index.html']) return
      const chunks = Object.values(bundle).filter((file) => file.type === 'chunk')
      const page = chunks.find((chunk) => chunk.moduleIds.some((id) => id.endsWith(firstPage)))
      if (!page) return this.error(`No script holds ${firstPage}`)
      const needed = new Set([...chunks.filter((chunk) => chunk.isEntry), page])
      for (const { imports } of needed)
        for (const chunk of chunks) if (imports.includes(chunk.fileName)) needed.add(chunk)
      const report = Array.from(needed, ({ fileName, code, modules }) => ({
        fileName,
        bytes: Buffer.byteLength(code),
        modules: Object.fromEntries(
          Object.entries(modules).map(([id, module]) => [id, module.renderedLength]),
        ),
      }))
      mkdirSync(dirname(reportFile), { recursive: true })
      writeFileSync(reportFile, JSON.stringify(report))
    },
  }
}
