import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { normalizePath, type Plugin, type Rolldown } from 'vite'

/** Every start leads to one of the session pages. */
const firstPage = '/features/session/index.ts'

const isFirstPage = (id: string) => normalizePath(id).endsWith(firstPage)

const ofEntry: Partial<Rolldown.CodeSplittingGroup> = {
  tags: ['$initial'],
  includeDependenciesRecursively: false,
}

/**
 * The entry is three scripts, which Chromium compiles in parallel. The session page and the sidebar are one each: by
 * default they are split into some 50 small files, one for each control or icon that they share with another page.
 */
export const firstScreenChunks: Rolldown.CodeSplittingGroup[] = [
  { ...ofEntry, name: 'react', test: /node_modules[\\/](react|react-dom|scheduler)[\\/]/, priority: 4 },
  { ...ofEntry, name: 'libraries', test: /node_modules.*js$/, priority: 3 },
  { ...ofEntry, name: 'index', priority: 2 },
  { name: 'session', test: isFirstPage, priority: 1 },
  { name: 'sidebar', test: /app-sidebar\.tsx$/ },
]

/** Fetches and compiles the session page alongside the entry, instead of after the entry has run. */
export function preloadFirstScreen(): Plugin {
  return {
    name: 'preload-first-screen',
    transformIndexHtml(_html, { path, bundle }) {
      if (!bundle || path !== '/index.html') return []
      const page = firstPageChunk(bundle)
      const link = (rel: string, file: string) => ({
        tag: 'link',
        attrs: { rel, crossorigin: true, href: `/${file}` },
        injectTo: 'head' as const,
      })
      const styles = Array.from(page.viteMetadata?.importedCss ?? [], (file) => link('stylesheet', file))
      return [link('modulepreload', page.fileName), ...styles]
    },
  }
}

function firstPageChunk(bundle: Rolldown.OutputBundle): Rolldown.OutputChunk {
  for (const file of Object.values(bundle))
    if (file.type === 'chunk' && file.moduleIds.some(isFirstPage)) return file
  throw new Error(`No script holds ${firstPage}`)
}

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
      const needed = new Set([...chunks.filter((chunk) => chunk.isEntry), firstPageChunk(bundle)])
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
