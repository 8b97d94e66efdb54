import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { errorText } from '../../common/error-text.ts'
import { escapeHtml } from '../../common/escape-html.ts'
import type { WriteLog } from '../contracts.ts'

interface OidcCallback {
  code: string
  state: string
  scope: string | null
}

interface CallbackListenerOptions {
  port: number
  /** What the provider must send back with the code. */
  state: string
  signal: AbortSignal
  timeLimitMs?: number
  writeLoginLog: WriteLog
  /** Called once the server is listening and the browser can be opened. */
  onListening: () => Promise<void> | void
}

const acceptedPaths = ['/auth-success', '/cb']

/**
 * Waits on the loopback address for the redirect with the authorization code. Settles only after the port is released,
 * so that the next attempt can bind it.
 */
export async function awaitOidcCallback(options: CallbackListenerOptions): Promise<OidcCallback> {
  const { port, state, signal, timeLimitMs = 180_000, writeLoginLog, onListening } = options
  const server = createServer()
  let timer: NodeJS.Timeout | undefined
  let stop: (() => void) | undefined
  try {
    return await new Promise<OidcCallback>((resolve, reject) => {
      signal.throwIfAborted()
      stop = () => reject(signal.reason as Error)
      signal.addEventListener('abort', stop)
      timer = setTimeout(
        () => reject(new Error('[oidc] timeout waiting for authorization callback')),
        timeLimitMs,
      )
      server.on('error', (error) => reject(listenError(error, port)))
      server.on('request', (request, response) => {
        const outcome = readCallback(request, port, state, writeLoginLog)
        // Settles only after the response is sent, because settling closes the server.
        respond(response, outcome, () => {
          if (outcome.callback) resolve(outcome.callback)
          else if (outcome.error) reject(outcome.error)
        })
      })
      server.listen(port, '127.0.0.1', () => {
        Promise.resolve(onListening()).catch(reject)
      })
    })
  } finally {
    clearTimeout(timer)
    if (stop) signal.removeEventListener('abort', stop)
    await close(server)
  }
}

interface Outcome {
  status: number
  html?: string
  /** Ends the wait. If neither `callback` nor `error` is set, the listener keeps waiting. */
  callback?: OidcCallback
  error?: Error
}

function readCallback(
  request: IncomingMessage,
  port: number,
  state: string,
  writeLoginLog: WriteLog,
): Outcome {
  try {
    const url = new URL(request.url ?? '/', `http://localhost:${port}`)
    const param = (name: string) => url.searchParams.get(name)
    const [code, givenState, scope, error] = [param('code'), param('state'), param('scope'), param('error')]
    writeLoginLog('callback received', {
      method: request.method,
      path: url.pathname,
      state: givenState,
      scope,
      hasCode: !!code,
      error,
    })
    if (!acceptedPaths.includes(url.pathname)) return { status: 404, html: '<h3>Invalid callback path</h3>' }
    // Any page in the browser can send a request here. It must neither end the sign-in nor choose the error's text.
    if (givenState !== state) return { status: 400, html: '<h3>Invalid state</h3>' }
    if (error) {
      const description = param('error_description') ?? 'Authorization failed'
      return {
        status: 400,
        html: `<h3>Login failed</h3><p>${escapeHtml(description)}</p>`,
        error: new Error(`[oidc] authorize error: ${error} (${description})`),
      }
    }
    if (!code)
      return {
        status: 400,
        html: '<h3>Missing authorization code</h3>',
        error: new Error('[oidc] callback did not include code'),
      }
    writeLoginLog('callback parsed', { hasCode: true, state: givenState, scope })
    return { status: 302, callback: { code, state: givenState, scope } }
  } catch (error) {
    const message = errorText(error)
    return {
      status: 500,
      html: '<h3>Unexpected callback error</h3>',
      error: new Error(`[oidc] callback parsing failed: ${message}`, { cause: error }),
    }
  }
}

function respond(response: ServerResponse, { status, html }: Outcome, sent: () => void): void {
  response.writeHead(status, {
    // The URL contains the authorization code, so the browser must not cache it.
    'cache-control': 'no-store',
    connection: 'close',
    ...(html === undefined ? { location: 'nalvodoc://' } : { 'content-type': 'text/html; charset=utf-8' }),
  })
  // "close" also fires if the browser disconnects before it gets the response.
  response.once('close', sent)
  response.end(html && errorPage(html))
}

/** The doctor sees this page in their own browser, so it says how to get back. */
const errorPage = (content: string) => `<!doctype html>
<html lang="en">
<title>NalvoScribe</title>
<style>
  body { max-width: 28rem; margin: 25vh auto 0; padding: 0 24px; font: 16px/1.5 system-ui, sans-serif; text-align: center }
  p { color: #44565c; overflow-wrap: anywhere }
</style>
${content}
<p>Close this tab, and sign in again from NalvoScribe.</p>`

function listenError(error: Error, port: number): Error {
  const { code = '' } = error as NodeJS.ErrnoException
  const reasons: Record<string, string> = {
    EADDRINUSE: `localhost:${port} is already in use. Close the conflicting process or complete/cancel the previous login attempt.`,
    EACCES: `localhost:${port} is reserved by the system. A restart of the computer usually frees it.`,
  }
  const reason = reasons[code] ?? error.message
  return new Error(`[oidc] callback listener failed: ${reason}`, { cause: error })
}

/** Browsers open idle connections, which would delay `close`. */
async function close(server: Server): Promise<void> {
  if (!server.listening) return
  await new Promise<void>((resolve) => {
    server.close(() => resolve())
    server.closeAllConnections()
  })
}
