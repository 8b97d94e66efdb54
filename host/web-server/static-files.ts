/*
 * Answers requests from the folder of a finished web build. A request path is decoded, confined to
 * the root and matched to a file: first directly, then through a placeholder page, and for routes
 * also through the nearest index page above. Missing assets get a plain 404, while unknown routes
 * get the build's 404 page. Misses are reported through one shared set of paths, which limits how
 * many events a server sends.
 */
import { existsSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { dirname, extname, join, resolve, sep } from 'node:path'
import type { Reporting } from '../contracts.ts'
import { resolveInside } from '../inside-folder.ts'

/**
 * Keys are lower case and include the dot. An extension not listed here, such as .map, is sent as
 * application/octet-stream.
 */
const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'application/javascript; charset=utf-8',
  '.mjs': 'application/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.mp4': 'video/mp4',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  // Streaming compilation of WebAssembly requires this content type
  '.wasm': 'application/wasm',
}

const reportLimit = 20

/**
 * A missing file with one of these extensions is never answered with a page. ".html" is absent, so
 * a missing /x.html counts as a route.
 */
const assetExtensions = new Set(
  '.js .mjs .css .json .txt .map .svg .png .jpg .jpeg .gif .webp .mp4 .ico .woff .woff2 .ttf'.split(' '),
)

/** Serves the files of the web application's build, and the page for each route. */
export function createStaticFiles(folder: string, reporting: Reporting) {
  const root = resolve(folder)
  const reported = new Set<string>()
  /** Any page in a browser can send requests here, so each path is reported only once, and only so many of them. */
  const reportMissing = (event: string, url: string, data?: object) => {
    // Without the query, /gone.js?1 and /gone.js?2 count as the same path.
    const path = url.split('?')[0]!
    if (reported.has(path) || reported.size >= reportLimit) return
    reported.add(path)
    reporting.reportEvent(event, { url, ...data })
  }
  const notFound = async (response: ServerResponse, asPage: boolean) => {
    const page = join(root, '404.html')
    const body = asPage && isFile(page) ? await readFile(page) : 'Not Found'
    response.writeHead(404, { 'Content-Type': asPage ? contentTypes['.html'] : 'text/plain; charset=utf-8' })
    response.end(body)
  }

  return async function serveStaticRequest(
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const url = request.url ?? '/'
    const path = url.split('?')[0] || '/'
    const decoded = decodePath(path)
    if (decoded === null) {
      response.writeHead(400).end('Bad Request')
      return
    }
    // Leading slashes are removed so that the path counts as relative to the root.
    // "/%2e%2e/secret.txt" has become "../secret.txt" by now and is refused, and "/" becomes
    // index.html.
    const wanted = resolveInside(root, decoded.replace(/^\/+/, '') || 'index.html')
    if (!wanted) {
      response.writeHead(403).end('Forbidden')
      return
    }
    let file = findFile(root, wanted)
    // Has to come before the search for an index page; otherwise a missing /docs/gone.js would be
    // answered with the HTML of docs/index.html.
    if (!file && isAssetPath(path)) {
      reportMissing('static_asset_missing', url, { ext: extname(path).toLowerCase() })
      return notFound(response, false)
    }
    // For /docs/some/page this tries docs/some/index.html and then docs/index.html.
    file ??= nearestIndex(root, wanted)
    if (!file) {
      reportMissing('static_route_unresolved', url)
      return notFound(response, true)
    }
    if (url.includes('_rsc=') && file.endsWith('.html')) {
      // The request is for the page's data payload, the .txt file next to it
      file = `${file.slice(0, -'.html'.length)}.txt`
      // For /session?_rsc=1 the file is now session.txt. If it doesn't exist, the caller gets
      // plain text, as it can't use a page.
      if (!isFile(file)) {
        reportMissing('static_rsc_missing', url)
        return notFound(response, false)
      }
    }
    const body = await readFile(file)
    response.writeHead(200, {
      'Content-Type': contentTypes[extname(file).toLowerCase()] ?? 'application/octet-stream',
      'Cache-Control': cachePolicy(path, file),
    })
    response.end(body)
  }
}

function decodePath(path: string): string | null {
  try {
    // Throws on malformed escapes such as a lone "%", which the caller answers with 400.
    return decodeURIComponent(path)
  } catch {
    return null
  }
}

function findFile(root: string, wanted: string): string | null {
  // An exact file wins over a page of the same name. /template/edit matches no file itself, so
  // template/edit.html is used.
  const candidates = [wanted, `${wanted}.html`, join(wanted, 'index.html')]
  return candidates.find(isFile) ?? findPlaceholderPage(root, wanted)
}

/** A route with a parameter has one page for all its values, named "_" in the parameter's folder. */
function findPlaceholderPage(root: string, wanted: string): string | null {
  // The extension is kept, so view/any-id leads to view/_.html and view/any-id.txt to view/_.txt.
  const name = `_${extname(wanted) || '.html'}`
  return climb(root, wanted, (folder) => join(folder, name))
}

function nearestIndex(root: string, wanted: string): string | null {
  return climb(root, wanted, (folder) => join(folder, 'index.html'))
}

/** The first existing file, searching from the path's folder up to, but excluding, the root. */
function climb(root: string, from: string, fileIn: (folder: string) => string): string | null {
  // Leaving out the root keeps its index.html from answering every unknown route. The separator
  // keeps a sibling folder such as "out2" from passing as part of "out".
  for (let folder = dirname(from); folder.startsWith(root + sep); folder = dirname(folder))
    if (isFile(fileIn(folder))) return fileIn(folder)
  return null
}

function isFile(path: string): boolean {
  // `statSync` throws for a missing path, hence the check before it. A folder doesn't count, so
  // the search goes on to its index.html.
  return existsSync(path) && statSync(path).isFile()
}

const isAssetPath = (path: string) =>
  path.startsWith('/_next/') || assetExtensions.has(extname(path).toLowerCase())

function cachePolicy(path: string, file: string): string {
  // Browsers keep these for a year (31,536,000 seconds) without asking again, so changed content
  // needs a new file name. Pages are not stored at all, and other files are checked with the
  // server before reuse.
  if (path.startsWith('/_next/static/')) return 'public, max-age=31536000, immutable'
  return file.endsWith('.html') ? 'no-store, no-cache, must-revalidate' : 'no-cache'
}
