/** The recorded sessions that the session protocol and the voice API share. */
export interface StoredSession {
  id: string
  createdAt: string
  expiresAt: string
  /** What the session was created with, and what later patches changed. */
  fields: Record<string, unknown>
  userStatus: string | null
  /** The uploaded files, by name. */
  files: Map<string, Uint8Array>
  /** Every upload in order of arrival, including repeats. */
  received: { fileName: string; size: number; at: string }[]
  end: { sent: number; uploaded: number; calls: number; at: number } | null
  cancelled: boolean
  /** Templates that were requested after the session ended. */
  processedTemplates: string[]
}

export type SessionPhase = 'created' | 'recording' | 'processing' | 'completed' | 'cancelled'

export class SessionStore {
  private readonly sessions = new Map<string, StoredSession>()
  /** How long processing takes after a session ends. */
  processingMs: number

  constructor(options: { processingMs?: number } = {}) {
    this.processingMs = options.processingMs ?? 1500
  }

  create(id: string, fields: Record<string, unknown> = {}, createdAt = new Date()): StoredSession {
    const session: StoredSession = {
      id,
      createdAt: createdAt.toISOString(),
      expiresAt: new Date(createdAt.getTime() + 24 * 3_600_000).toISOString(),
      fields,
      userStatus: null,
      files: new Map(),
      received: [],
      end: null,
      cancelled: false,
      processedTemplates: [],
    }
    this.sessions.set(id, session)
    return session
  }

  get(id: string): StoredSession | undefined {
    return this.sessions.get(id)
  }

  /** The newest first. */
  list(): StoredSession[] {
    return [...this.sessions.values()].sort((a, b) => b.createdAt.localeCompare(a.createdAt))
  }

  delete(id: string): boolean {
    return this.sessions.delete(id)
  }

  phase(session: StoredSession): SessionPhase {
    if (session.cancelled) return 'cancelled'
    if (session.end) return Date.now() - session.end.at < this.processingMs ? 'processing' : 'completed'
    return session.files.size > 0 || session.userStatus ? 'recording' : 'created'
  }

  reset(): void {
    this.sessions.clear()
  }
}
