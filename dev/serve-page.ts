/*
 * Builds one page into a temporary folder with the application's Vite configuration, then serves
 * the result on the local machine until the caller closes it.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'

/** Builds a page of web/ the way the application is built, and serves it: `await servePage('sdk-page.html')`. */
export async function servePage(name: string): Promise<{ url: string; close: () => Promise<void> }> {
  const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-page-'))
  await build({
    configFile: 'web/vite.config.ts',
    logLevel: 'warn',
    build: { outDir: join(folder, 'pages'), emptyOutDir: true, rolldownOptions: { input: `web/${name}` } },
  })
  // Port 0 lets the system pick a free port, so the address has to be read from the running
  // server.
  const server = await preview({
    configFile: false,
    root: folder,
    build: { outDir: 'pages' },
    preview: { host: '127.0.0.1', port: 0 },
  })
  return {
    url: new URL(name, server.resolvedUrls?.local[0]).href,
    // The caller must call this, or the server and the temporary folder remain.
    close: async () => {
      await server.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
