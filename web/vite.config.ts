import { copyFileSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { firstScreenChunks, firstScreenReport, preloadFirstScreen } from './first-screen.ts'
import { pageFiles } from './page-files.ts'
import { pdfRendererFiles } from './pdf-renderer-files.ts'
import { workerScript } from './worker-script.ts'

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url))
const out = here('../external/nalvoscribe-web/out')

export default defineConfig({
  root: here('.'),
  publicDir: here('./static'),
  plugins: [
    react(),
    tailwindcss(),
    workerScript(),
    pdfRendererFiles(),
    preloadFirstScreen(),
    firstScreenReport(here('../out/first-screen.json')),
    {
      // The host's web server answers a route with its file, so the one page is written under each route's name.
      name: 'page-files',
      apply: 'build',
      writeBundle({ dir }, files) {
        if (!files['index.html']) return
        for (const page of pageFiles) {
          const file = `${dir}/${page}.html`
          mkdirSync(dirname(file), { recursive: true })
          copyFileSync(`${dir}/index.html`, file)
        }
      },
    },
  ],
  resolve: {
    alias: {
      '@': here('./src'),
      '@common': here('../common'),
      '@bridge': here('../host/bridge'),
      '@services': here('../dev/services'),
    },
  },
  server: { fs: { allow: [here('..')] } },
  worker: { format: 'es' },
  build: {
    outDir: out,
    emptyOutDir: true,
    assetsDir: '_next/static',
    target: 'chrome130',
    // For browsers without module preloading; Chromium has it
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 1500,
    // Components only describe themselves, so those that the first page doesn't show stay out of its script.
    rolldownOptions: {
      treeshake: {
        moduleSideEffects: [{ test: /\/(core|recording)\/ui\/[^.]+\.tsx?$/, sideEffects: false }],
      },
      output: { codeSplitting: { groups: firstScreenChunks } },
    },
  },
})
