import { existsSync } from 'node:fs'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'

export interface DevelopmentServer {
  answer(request: IncomingMessage, response: ServerResponse): void
  close(): Promise<void>
}

/** The part of the web application's build tool that serves it from its sources. */
interface BuildTool {
  createServer(options: object): Promise<{
    middlewares: (request: IncomingMessage, response: ServerResponse) => void
    close(): Promise<void>
  }>
}

/** Serves the web application from its sources through the host's own HTTP server; pages reload as files change. */
export async function startDevelopmentServer(folder: string, server: Server): Promise<DevelopmentServer> {
  const entry = createRequire(join(folder, 'package.json')).resolve('vite')
  const vite = (await import(pathToFileURL(entry).href)) as BuildTool
  const running = await vite.createServer({
    root: folder,
    configFile: join(folder, 'vite.config.ts'),
    appType: 'spa',
    server: { middlewareMode: true, hmr: { server } },
  })
  return {
    answer: (request, response) => running.middlewares(request, response),
    close: () => running.close(),
  }
}

/** The nearest node_modules, in this folder or above, that contains Vite. */
export function installedPackages(folder: string): string | null {
  for (let at = folder; ; at = dirname(at)) {
    if (existsSync(join(at, 'node_modules', 'vite'))) return join(at, 'node_modules')
    if (dirname(at) === at) return null
  }
}
