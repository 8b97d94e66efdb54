/**
 * What a stand-in service is written with: a list of routes, each answering one request. The server in server.ts
 * logs every request, and fails, delays or refuses the next ones when it was told to.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'

export interface ServiceRequest {
  method: string
  /** Decoded, as it was matched. */
  params: Record<string, string>
  url: URL
  headers: Record<string, string>
  body: Buffer
  json(): unknown
  form(): Promise<FormData>
  /** The origin that the caller reached this service by, such as "http://localhost:4810". */
  origin: string
}

export interface ServiceAnswer {
  status?: number
  headers?: Record<string, string>
  /** Text and bytes are sent as they are, anything else as JSON. */
  body?: unknown
  /** In place of a body: each piece is sent as it comes. */
  stream?: AsyncIterable<string>
}

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** A path such as "/voice/v1/sessions/:id"; a last "*" takes the rest. */
  path: string
  answer: (request: ServiceRequest) => ServiceAnswer | Promise<ServiceAnswer>
}

export interface Service {
  name: string
  routes?: Route[]
  /** Takes a whole request in the way of Node, for what is not one answer to one request. True when it was taken. */
  raw?: (request: IncomingMessage, response: ServerResponse) => boolean
  /** Takes a socket, as "upgrade" gives it. True when it was taken. */
  upgrade?: (request: IncomingMessage, socket: import('node:stream').Duplex, head: Buffer) => boolean
  /**
   * "exact" lets the calling page's origin read the answers, with its cookies; "any" lets every origin, without.
   * The service's own headers win.
   */
  crossOrigin?: 'exact' | 'any'
  /** Puts the service back to how it was at its start. */
  reset?: () => void
  /** Closes what the HTTP server does not, such as upgraded sockets. */
  close?: () => void
}

export const json = (body: unknown, status = 200): ServiceAnswer => ({ status, body })
export const empty = (status = 204): ServiceAnswer => ({ status })
/** The error body of the maker's services. */
export const problem = (status: number, code: string, message: string, details?: unknown): ServiceAnswer => ({
  status,
  body: { error: { code, message, details } },
})
