/*
 * Builds the session requests, validates what goes out and what comes back, and remembers the
 * session created last. Each operation runs inside run, which makes sure that failures surface as
 * a ScribeError, and reaches the transport through send, which pairs the checked body with its
 * HTTP status. Calls without an id use the remembered session until it is ended, cleared or
 * replaced by a new one. Polling is a series of ordinary status reads driven by pollUntil.
 */
import { messageOf } from '@common/error-text.ts'
import { ScribeError } from '../errors'
import type { WithStatus } from '../results'
import { terminalStatuses } from '../types'
import { pollUntil, type PollOptions } from './poll'
import type {
  CreateSessionRequest,
  EndSessionRequest,
  EndSessionResponse,
  GetSessionStatusResponse,
  PatchSessionRequest,
  PatchSessionResponse,
  ProcessTemplateResponse,
  SessionRecord,
} from './records'
import type { ProtocolRequest, ProtocolTransport } from './transport'
import type { RequestValidator } from './validator'

/** The protocol's session requests. `base` is the sessions' base URL from discovery. */
export class SessionManager {
  private readonly transport: ProtocolTransport
  private readonly validator: RequestValidator
  private readonly debug: boolean
  /**
   * The record as the server returned it on creation; later status reads and patches do not update
   * it.
   */
  private current: SessionRecord | null = null
  /** Created here, and not recorded into yet. */
  private readonly unused = new Set<string>()

  constructor(transport: ProtocolTransport, validator: RequestValidator, debug = false) {
    this.transport = transport
    this.validator = validator
    this.debug = debug
  }

  getCurrentSession(): SessionRecord | null {
    return this.current
  }

  /**
   * Leaves the set of unused ids alone, so takeUnused still answers true for a session that was
   * cleared before its first recording.
   */
  clearCurrentSession(): void {
    this.current = null
  }

  /** True once for each session created here: its first recording need not check for existing files. */
  takeUnused(sessionId: string): boolean {
    // Set.delete reports whether the id was there, so the test and the removal are a single step.
    return this.unused.delete(sessionId)
  }

  isTerminalStatus(status: string): boolean {
    // The cast widens the list's literal types, as includes would otherwise not accept an
    // arbitrary string.
    return (terminalStatuses as readonly string[]).includes(status)
  }

  createSession(
    base: string,
    request: CreateSessionRequest,
    version?: string,
  ): Promise<WithStatus<SessionRecord>> {
    return this.run('create session', async () => {
      // Called inside the operation, so an invalid request rejects the returned promise instead of
      // throwing at the caller.
      this.validator.validateCreateSessionRequest(request)
      this.log('Creating session:', request.session_id)
      const query = version ? `?version=${encodeURIComponent(version)}` : ''
      const url = `${base}/sessions${query}`
      const response = await this.send<SessionRecord>({ method: 'POST', url, body: request }, (data) =>
        this.validator.validateCreateSessionResponse(data),
      )
      // The state changes only after the response has passed validation, so a failed creation
      // keeps the previous session current.
      this.current = response.data
      this.unused.add(response.data.session_id)
      this.log('Session created:', response.data.session_id)
      return response
    })
  }

  endSession(base: string, request: EndSessionRequest, id?: string): Promise<WithStatus<EndSessionResponse>> {
    return this.run('end session', async () => {
      const sessionId = this.idOf(id, 'No active session to end.')
      this.validator.validateEndSessionRequest(request)
      this.log('Ending session:', sessionId)
      const url = `${urlOf(base, sessionId)}/end`
      const response = await this.send<EndSessionResponse>({ method: 'POST', url, body: request }, (data) =>
        this.validator.validateEndSessionResponse(data),
      )
      // The ids are compared because the caller may have ended some other session, or a new one
      // may have become current while the request was under way.
      if (this.current?.session_id === sessionId) this.current = null
      this.log('Session ended:', sessionId)
      return response
    })
  }

  getSessionStatus(
    base: string,
    id?: string,
    templateId?: string,
    version?: string,
    signal?: AbortSignal,
  ): Promise<WithStatus<GetSessionStatusResponse>> {
    return this.run('get session status', async () => {
      const sessionId = this.idOf(id)
      this.log('Getting session status:', sessionId)
      // URLSearchParams escapes the values itself. With neither filter set its size is 0, and the
      // address gets no question mark.
      const query = new URLSearchParams()
      if (templateId) query.set('template_id', templateId)
      if (version) query.set('version', version)
      const url = `${urlOf(base, sessionId)}${query.size > 0 ? `?${query}` : ''}`
      // An expired session can still be read.
      const request: ProtocolRequest = { method: 'GET', url, acceptStatuses: [410], signal }
      const response = await this.send<GetSessionStatusResponse>(request, (data) =>
        this.validator.validateGetSessionStatusResponse(data),
      )
      this.log('Session status:', response.data.status)
      return response
    })
  }

  patchSession(
    base: string,
    patch: PatchSessionRequest,
    id?: string,
    options: { keepAlive?: boolean | undefined } = {},
  ): Promise<WithStatus<PatchSessionResponse>> {
    return this.run('patch session', async () => {
      const sessionId = this.idOf(id)
      this.validator.validatePatchSessionRequest(patch)
      this.log('Patching session:', sessionId)
      const url = urlOf(base, sessionId)
      const keepAlive = options.keepAlive ?? false
      const response = await this.send<PatchSessionResponse>(
        { method: 'PATCH', url, body: patch, keepAlive },
        (data) => this.validator.validatePatchSessionResponse(data),
      )
      this.log('Session patched:', sessionId)
      return response
    })
  }

  processTemplate(
    base: string,
    templateId: string,
    id?: string,
  ): Promise<WithStatus<ProcessTemplateResponse>> {
    return this.run('process template', async () => {
      const sessionId = this.idOf(id)
      this.log('Processing template:', templateId)
      // Both ids are escaped: a template called a/b becomes a%2Fb and stays one path segment.
      const url = `${urlOf(base, sessionId)}/process/template/${encodeURIComponent(templateId)}`
      const response = await this.send<ProcessTemplateResponse>({ method: 'POST', url }, (data) =>
        this.validator.validateProcessTemplateResponse(data),
      )
      this.log('Template processing triggered:', templateId)
      return response
    })
  }

  /** Polls the status until the session reaches a final state. */
  pollForCompletion(
    base: string,
    id?: string,
    options: PollOptions = {},
    templateId?: string,
    version?: string,
  ): Promise<WithStatus<GetSessionStatusResponse>> {
    return this.run('poll session', async () => {
      // The id is settled once, so the poll stays with this session even if another becomes
      // current in the meantime.
      const sessionId = this.idOf(id)
      return pollUntil(
        () => this.getSessionStatus(base, sessionId, templateId, version),
        ({ data }) => this.isTerminalStatus(data.status),
        sessionId,
        options,
      )
    })
  }

  /**
   * Only a missing id falls back on the current session. An empty string is kept and then refused
   * by the validator, so it cannot end up addressing another session by mistake.
   */
  private idOf(id: string | undefined, missing = 'No active session.'): string {
    const sessionId = id ?? this.current?.session_id
    if (sessionId === undefined)
      throw new ScribeError(`${missing} Provide a sessionId or start a session first.`)
    this.validator.validateSessionId(sessionId)
    return sessionId
  }

  /**
   * The cast to T rests on validate having thrown for a bad body, so the validator passed in must
   * belong to the same type. The body is returned as received, with any unlisted fields.
   */
  private async send<T>(request: ProtocolRequest, validate: (data: unknown) => void): Promise<WithStatus<T>> {
    const { data, status } = await this.transport.request(request)
    validate(data)
    return { data: data as T, httpStatus: status }
  }

  private async run<T>(what: string, operation: () => Promise<T>): Promise<T> {
    try {
      // The await matters: without it, a rejection would bypass the catch below.
      return await operation()
    } catch (error) {
      // Passed on unchanged so that codes such as polling_timeout survive. Other errors are
      // wrapped, for example as "Failed to end session: " followed by their text.
      if (error instanceof ScribeError) throw error
      throw new ScribeError(`Failed to ${what}: ${messageOf(error)}`)
    }
  }

  private log(text: string, detail: unknown): void {
    if (this.debug) console.log(`[ZozivoZOV] ${text}`, detail)
  }
}

/**
 * The base is joined as it is, so it must not end in a slash.
 */
const urlOf = (base: string, sessionId: string) => `${base}/sessions/${encodeURIComponent(sessionId)}`
