/*
 * Runs a loopback HTTP server that delivers the web application, either from its finished build
 * or, if there is none, from its sources through a development server. `startWebServer` chooses
 * the source, binds a port and only then publishes the URL; `stopWebServer` clears that state and
 * closes everything. Requests first look in `onceOnly` for a single-use page and then go to the
 * chosen handler. The helpers below find the folders, load host.env and pick the port.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type Server,
  type ServerResponse,
} from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { singleFlight } from '../common/single-flight.ts'
import type { HostChannels } from './bridge/channels.ts'
import type { Reporting, WebServer } from './contracts.ts'
import type { HostEnvironment } from './environment.ts'
import {
  installedPackages,
  startDevelopmentServer,
  type DevelopmentServer,
} from './web-server/development-server.ts'
import { readHostEnv } from './web-server/env-file.ts'
import { createStaticFiles } from './web-server/static-files.ts'

const address = '127.0.0.1'
const preferredPort = 3876

/** Serves the web application to the main window, on the loopback interface only. */
export function createWebServer(options: {
  environment: HostEnvironment
  reporting: Reporting
  port?: number
}): WebServer {
  // An explicit option comes before the setting, and the setting before 3876. A port of 0 is kept,
  // since only a missing value is replaced.
  const { environment, reporting, port = environment.settings.webServerPort ?? preferredPort } = options
  let server: Server | null = null
  let developmentServer: DevelopmentServer | null = null
  let webServerUrl: string | null = null
  // Single-use pages by request path. Each stays in memory until it is fetched or the server
  // stops.
  const onceOnly = new Map<string, string>()

  // Concurrent callers share one start; without that, two servers would compete for the port and
  // end up on different ones.
  const startWebServer = singleFlight(async () => {
    if (server?.listening && webServerUrl) return webServerUrl
    const [export_] = exportFolders(environment).filter((folder) => existsSync(join(folder, 'index.html')))
    let serve: RequestListener | null = export_
      ? handled('static_request', createStaticFiles(export_, reporting))
      : null
    // Throws if the sources can't be served either, before a server exists that would need
    // closing.
    const sources = serve ? null : findSources(environment)
    const created = createServer((request, response) => {
      // The lookup uses the whole request URL, so a path with a query added would not match.
      const html = onceOnly.get(request.url ?? '')
      if (html !== undefined) {
        // Removed before the response is sent, so a second request falls through to the normal
        // handler.
        onceOnly.delete(request.url ?? '')
        response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' })
        response.end(html)
      } else if (serve) serve(request, response)
      else response.writeHead(503, { 'Retry-After': '1' }).end('Starting')
    })
    // For sources, the port is bound before the development server is ready. Until `serve` is set,
    // requests get a 503 that asks them to retry after a second.
    const bound = await bindLoopbackPort(created, port, reporting)
    if (sources) {
      // Has to come before the development server starts, so that it already finds the variables
      // in the environment.
      useEnvFile(environment)
      try {
        const running = await startDevelopmentServer(sources, created)
        developmentServer = running
        // The async wrapper turns an exception thrown by `answer` into a rejection, which is what
        // `handled` catches.
        serve = handled('request', async (request, response) => running.answer(request, response))
      } catch (error) {
        // Releases the port. `server` and `webServerUrl` are still unset, so the next call starts
        // afresh.
        created.close()
        throw error
      }
    }
    server = created
    webServerUrl = `http://${address}:${bound}`
    return webServerUrl
  })

  /** Reports a failing handler and responds with 500. */
  function handled(
    stage: 'static_request' | 'request',
    answer: (request: IncomingMessage, response: ServerResponse) => Promise<void>,
  ): RequestListener {
    return (request, response) => {
      answer(request, response).catch((error: unknown) => {
        console.error(`[nalvoscribe-web] ${stage.replace('_', ' ')} handling failed`, error)
        const extra = { stage, url: request.url }
        reporting.reportError(error, { domain: 'infra', component: 'webserver', extra })
        // Once the headers are out the status can't change, and the response can only be ended.
        if (!response.headersSent) response.statusCode = 500
        response.end('Internal Server Error')
      })
    }
  }

  return {
    startWebServer,
    getWebServerUrl: () => webServerUrl,
    async stopWebServer() {
      // The fields are cleared before anything is awaited, so a caller can't get the URL of a
      // server that is closing.
      const running = server
      const development = developmentServer
      server = null
      developmentServer = null
      webServerUrl = null
      onceOnly.clear()
      if (running)
        await new Promise<void>((closed) => {
          // Stops new connections first, so that none can arrive after the open ones are cut.
          running.close(() => closed())
          running.closeAllConnections() // a window keeps idle connections open for many seconds
        })
      await development
        ?.close()
        .catch((error: unknown) => console.error('[nalvoscribe-web] close failed', error))
    },
    serveOnce(html) {
      // Without a running server there is no address to return, so the page is not stored and the
      // caller gets null.
      if (!webServerUrl) return null
      const path = `/print-once/${randomUUID()}`
      onceOnly.set(path, html)
      return webServerUrl + path
    },
  }
}

export function registerWebServerChannels(channels: HostChannels, webServer: WebServer): void {
  channels.handle('nalvoscribe-web:start', () => webServer.startWebServer())
  channels.handle('nalvoscribe-web:stop', () => webServer.stopWebServer())
  channels.handle(
    'nalvoscribe-web:url',
    () => webServer.getWebServerUrl() ?? `http://${address}:${preferredPort}`,
  )
}

/** Possible locations of the built web application, most likely first. */
function exportFolders({ packaged, folders }: HostEnvironment): string[] {
  const built = 'external/nalvoscribe-web/out'
  // For an app folder /work/host this gives /work/host/external/… and then /work/external/….
  if (!packaged) return [join(folders.app, built), join(dirname(folders.app), built)]
  const { resources } = folders
  return [
    join(folders.app, built),
    ...[built, 'nalvoscribe-web/out', 'out'].map((place) => join(resources, place)),
  ]
}

/** Possible locations of the web application's sources. */
function sourceFolders({ packaged, folders }: HostEnvironment): string[] {
  const web = 'external/nalvoscribe-web'
  if (!packaged)
    return [
      join(folders.app, 'web'),
      join(folders.app, web),
      join(dirname(folders.app), web),
      join(folders.app, web, 'runtime'),
    ]
  const inResources = ['runtime', `${web}/runtime`, web, 'nalvoscribe-web']
  return [
    join(folders.app, web, 'runtime'),
    join(folders.app, web),
    ...inResources.map((place) => join(folders.resources, place)),
  ]
}

function findSources(environment: HostEnvironment): string {
  const candidates = sourceFolders(environment)
  // If no candidate has a package.json, the first one stands in, which gives the error below a
  // concrete folder to name.
  const folder = candidates.find((place) => existsSync(join(place, 'package.json'))) ?? candidates[0]!
  if (!installedPackages(folder))
    throw new Error(
      `The web application is not built, and can't be served from its sources: ${join(folder, 'node_modules')} is missing. ` +
        `Looked in ${[...exportFolders(environment), ...candidates].join(', ')}`,
    )
  return folder
}

function useEnvFile(environment: HostEnvironment): void {
  // Variables already set win over the file. Those from an earlier start count as set too, so a
  // changed value in host.env has no effect until the process restarts.
  for (const [key, value] of readHostEnv(environment)) process.env[key] ??= value
}

/**
 * Tries the port, the two above it and finally any free one: 3876, 3877, 3878, then the system's
 * choice. Any failure to listen leads to the next attempt, not just a port in use.
 */
async function bindLoopbackPort(server: Server, port: number, reporting: Reporting): Promise<number> {
  try {
    return await listen(server, port)
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? 'unknown'
    reporting.reportEvent('nalvoscribe_web_port_fallback', { preferredPort: port, code })
  }
  try {
    // What the pages have stored belongs to their port, so each start must find the same one.
    return await listen(server, port + 1)
      .catch(() => listen(server, port + 2))
      .catch(() => listen(server, 0))
  } catch (error) {
    reporting.reportError(error, {
      domain: 'crash',
      component: 'webserver',
      extra: { stage: 'port_fallback' },
    })
    throw error
  }
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((bound, failed) => {
    server.once('error', failed)
    server.listen(port, address, () => {
      // Left in place, this listener would swallow a later server error by passing it to a promise
      // that is already settled.
      server.off('error', failed)
      // Read from the server because a request for port 0 only gets its real number on binding.
      bound((server.address() as AddressInfo).port)
    })
  })
}
