/**
 * The types for writing a stand-in service, which is a list of routes. The server in server.ts logs every request, and
 * can be made to fail, delay or drop the next ones.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'

export interface ServiceRequest {
  method: string
  /** The decoded path parameters. */
  params: Record<string, string>
  url: URL
  headers: Record<string, string>
  body: Buffer
  json(): unknown
  form(): Promise<FormData>
  /** The origin that the client used to reach this service, such as "http://localhost:4810". */
  origin: string
}

export interface ServiceResponse {
  status?: number
  headers?: Record<string, string>
  /** Text and bytes are sent as they are, anything else as JSON. */
  body?: unknown
  /** Instead of a body: each chunk is sent as it is produced. */
  stream?: AsyncIterable<string>
}

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** A path such as "/voice/v1/sessions/:id"; a trailing "*" matches the rest. */
  path: string
  answer: (request: ServiceRequest) => ServiceResponse | Promise<ServiceResponse>
}

export interface Service {
  name: string
  routes?: Route[]
  /** A raw Node handler, for anything that doesn't fit a route. Returns true if it handled the request. */
  raw?: (request: IncomingMessage, response: ServerResponse) => boolean
  /** Handles an "upgrade" event. Returns true if it took the socket. */
  upgrade?: (request: IncomingMessage, socket: import('node:stream').Duplex, head: Buffer) => boolean
  /**
   * CORS mode: "exact" allows the requesting origin with credentials, and "any" allows every origin without them.
   * Headers set by the service take precedence.
   */
  crossOrigin?: 'exact' | 'any'
  /** Restores the service's initial state. */
  reset?: () => void
  /** Closes what the HTTP server does not, such as upgraded sockets. */
  close?: () => void
}

export const json = (body: unknown, status = 200): ServiceResponse => ({ status, body })
export const empty = (status = 204): ServiceResponse => ({ status })
/** The error body of the maker's services. */
export const problem = (
  status: number,
  code: string,
  message: string,
  details?: unknown,
): ServiceResponse => ({
  status,
  body: { error: { code, message, details } },
})
