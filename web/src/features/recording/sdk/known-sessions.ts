/*
 * Keeps one files object for each session, and a separate mark for sessions that take no more
 * audio. Callers get the object through find, mark the session with close before its end request,
 * then call end or discard, which drop the object but leave the mark. Marks also survive clear, so
 * howClosed can still answer.
 */
import { eventsOfSession, type EventSink } from './callbacks'
import type { AudioStore } from './contracts'
import type { UploadTarget } from './protocol/records'
import type { SessionManager } from './protocol/session-manager'
import type { ProtocolTransport } from './protocol/transport'
import { SessionFiles } from './session-files'

interface SessionPlace {
  sessionId: string
  /** Where the session's requests go. */
  baseUrl: string
  version?: string | undefined
  upload: UploadTarget | null
  isNew?: boolean
}

interface Parts {
  callbackRegistry: EventSink
  sessionManager: SessionManager
  transport: ProtocolTransport
  audioStore: AudioStore | null
  log: (...line: unknown[]) => void
}

/** The files of every session that was recorded here and is not ended yet. */
export class KnownSessions {
  private readonly parts: Parts
  private readonly sessions = new Map<string, SessionFiles>()
  /** Sessions that accept no more audio. */
  private readonly closed = new Map<string, 'ended' | 'discarded'>()

  constructor(parts: Parts) {
    this.parts = parts
  }

  get(sessionId: string): SessionFiles | undefined {
    return this.sessions.get(sessionId)
  }

  private add({ sessionId, baseUrl, version, upload, isNew = false }: SessionPlace): SessionFiles {
    const { callbackRegistry, sessionManager, transport, audioStore, log } = this.parts
    const files = new SessionFiles({
      sessionId,
      upload,
      isNew,
      events: eventsOfSession(callbackRegistry, sessionId),
      transport,
      store: audioStore,
      // Binds the session's address and version, so the files object can ask for its status with
      // just an abort signal.
      readStatus: async (signal) =>
        (await sessionManager.getSessionStatus(baseUrl, sessionId, undefined, version, signal)).data,
      log,
    })
    this.sessions.set(sessionId, files)
    return files
  }

  /**
   * The place matters only for an unknown id; a known session keeps the upload target and address
   * that it began with.
   */
  find(place: SessionPlace): SessionFiles {
    return this.sessions.get(place.sessionId) ?? this.add(place)
  }

  howClosed(sessionId: string): 'ended' | 'discarded' | undefined {
    // The mark comes first. Without one, files that report themselves ended count as 'ended'.
    return this.closed.get(sessionId) ?? (this.sessions.get(sessionId)?.isEnded ? 'ended' : undefined)
  }

  /** Call before sending the end request: the service may act on it even if the response is lost. */
  close(sessionId: string): void {
    // Keeps an earlier mark: a discarded session stays 'discarded'.
    if (!this.closed.has(sessionId)) this.closed.set(sessionId, 'ended')
  }

  discard(sessionId: string): void {
    // Must run before the delete, which drops the map's reference to the files. An unknown id is
    // still marked.
    this.sessions.get(sessionId)?.discard()
    this.sessions.delete(sessionId)
    this.closed.set(sessionId, 'discarded')
  }

  end(sessionId: string): void {
    // Only forgets the files; unlike discard, it doesn't call their discard method.
    this.sessions.delete(sessionId)
    this.closed.set(sessionId, 'ended')
  }

  clear(): void {
    this.sessions.clear()
  }
}
