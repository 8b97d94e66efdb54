/** A source that an answer cites. */
export interface AskAiReference {
  id: string
  kind: 'record' | 'document' | 'website' | 'session' | 'note'
  icon: 'lab' | 'record' | 'pdf' | 'web' | 'session' | 'note'
  label: string
}

/** What the citation card shows. A record has `value` and `note`, a document `page` and `excerpt`, others `snippet`. */
export interface AskAiReferenceDetail {
  title?: string
  meta: string
  value?: string
  note?: string
  page?: number
  excerpt?: string
  snippet?: string
}

export type ReferenceDetails = ReadonlyMap<string, AskAiReferenceDetail>

export interface AskAiReply {
  /** Markdown, with reference markers such as {{r:id}}. */
  text: string
  status: 'thinking' | 'streaming' | 'done' | 'interrupted'
  references: readonly AskAiReference[]
  isSlow: boolean
  isRetrying: boolean
  failureKind: 'closed' | 'offline' | 'upload' | 'stalled' | null
  /** Failures since the last answer. */
  failedTries: number
}
