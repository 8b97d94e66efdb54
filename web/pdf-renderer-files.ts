import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'

const root = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))

/** Where each file lies in the package, by its path under /pdfjs/. */
function listFiles(): Map<string, string> {
  const scripts = ['pdf.min.mjs', 'pdf.worker.min.mjs'].map((name) => [name, `legacy/build/${name}`] as const)
  const data = ['cmaps', 'iccs', 'standard_fonts', 'wasm'].flatMap((folder) =>
    readdirSync(join(root, folder)).map((name) => [`${folder}/${name}`, `${folder}/${name}`] as const),
  )
  return new Map([...scripts, ...data])
}

/** Serves the PDF renderer under /pdfjs/, with the worker, decoders, character maps and fonts that it fetches. */
export function pdfRendererFiles(): Plugin {
  return {
    name: 'pdf-renderer-files',
    configureServer(server) {
      const files = listFiles()
      server.middlewares.use('/pdfjs', (request, response, next) => {
        const file = files.get(request.url?.slice(1).split('?')[0] ?? '')
        if (!file) return next()
        if (/\.m?js$/.test(file)) response.setHeader('Content-Type', 'text/javascript')
        response.end(readFileSync(join(root, file)))
      })
    },
    generateBundle() {
      for (const [name, file] of listFiles())
        this.emitFile({ type: 'asset', fileName: `pdfjs/${name}`, source: readFileSync(join(root, file)) })
    },
  }
}
