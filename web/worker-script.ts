/*
 * Bundles the encoding worker and its imports into one script with esbuild, in memory. The dev
 * server answers with it under a fixed path, and a build emits it as an asset of the same name.
 */
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import type { Plugin } from 'vite'

const entry = fileURLToPath(new URL('./src/features/recording/sdk/audio/encoding-worker.ts', import.meta.url))
const fileName = 'scribe-sdk-worker.js'

/** Serves the encoding worker as one plain script: the page makes its worker from the script's text. */
export function workerScript(): Plugin {
  const bundle = async () => {
    const { outputFiles } = await build({
      entryPoints: [entry],
      bundle: true,
      write: false,
      minify: true,
      format: 'iife',
      target: 'chrome130',
    })
    return outputFiles.map((file) => file.text).join('')
  }
  return {
    name: 'worker-script',
    configureServer(server) {
      server.middlewares.use(`/${fileName}`, (_request, response, next) => {
        // Bundled anew for each request, so edits to the worker need no restart. A failed bundle
        // is passed to `next` as an error.
        bundle().then((script) => {
          response.setHeader('Content-Type', 'text/javascript')
          response.end(script)
        }, next)
      })
    },
    async generateBundle() {
      this.emitFile({ type: 'asset', fileName, source: await bundle() })
    },
  }
}
