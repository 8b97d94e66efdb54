import type { Node } from '@tiptap/pm/model'
import type { NodeAttrs } from '@/features/note/blocks'

export interface Range {
  from: number
  to: number
}

/** One change, in the positions of the document that it was planned on. An empty range is an insertion. */
export type NoteEdit = Range & {
  /** The index of the operation that asked for it. */
  index: number
} & (
    | { kind: 'text'; text: string }
    /** All attributes of the node at `from`. */
    | { kind: 'attrs'; attrs: NodeAttrs }
    | { kind: 'inline' | 'blocks'; nodes: readonly Node[] }
  )

/**
 * What must stay the same for a suggestion to remain valid:
 * - position: nothing; only the place is tracked
 * - content: everything in the range
 * - title: the title of the section at `from`
 * - node: the type of the node at `from`
 * - cells: the values under `keys` in the row at `from`
 */
export interface GuardTarget extends Range {
  mode: 'position' | 'content' | 'title' | 'node' | 'cells'
  keys?: readonly string[]
  /** The one of `keys` that names the row. It stays guarded after its own change is accepted or dismissed. */
  nameKey?: string
}

export interface SuggestionGuard extends GuardTarget {
  fingerprint: string
}

/** These are shown as strips in their table. */
export type TableSuggestionKind = 'cells' | 'row' | 'rowRemoval'

export type SuggestionKind =
  | 'text'
  | 'addition'
  | 'narrative'
  | 'title'
  | 'diagnosis'
  | 'removal'
  | 'section'
  | 'move'
  | TableSuggestionKind

export interface SectionPreview {
  title: string
  lines: string[]
  table: { columns: string[]; rows: string[][]; rowNoun: string } | null
}

/** What a card shows. */
export interface SuggestionView {
  before: string
  after: string
  sectionName: string
  context?: string
  /** `before` and `after` are markdown. */
  markdown?: boolean
  section?: SectionPreview
}

export interface SuggestedCells {
  /**
   * The value of a custom column lives in the row's `customFields`. One that is cleared because of another column's
   * new value is accepted along with it. `idAttr` names the attribute with the old value's id, which is dropped.
   */
  changes: { key: string; value: string; custom: boolean; idAttr: string | undefined; becauseOf: string[] }[]
  /** Attributes that no column shows, such as the catalogue ids of a medicine. */
  extra: NodeAttrs
  /** The column that `extra` belongs to. With null it goes with whichever is accepted first. */
  extraWith: string | null
}

export interface SuggestedRowView {
  title: string
  summary: string[]
  /** By column key. */
  values: Record<string, string>
}

export interface AskAiSuggestion {
  id: string
  sessionId: string
  documentId: string
  sectionKey: string
  /** The agent's tool call. */
  requestId: string | number
  /** The agent's reply that made the call. */
  messageId?: string | undefined
  kind: SuggestionKind
  summary: string
  view: SuggestionView
  /** Empty for kind "cells", whose edit is made from the row as it is when it is accepted. */
  edits: NoteEdit[]
  guard: SuggestionGuard
  cells?: SuggestedCells
  row?: SuggestedRowView
  /** Of a new row, diagnosis or follow-up. */
  addedName?: string
}

export type SuggestionOutcome = 'accepted' | 'gone' | 'not_editable' | 'target_changed' | 'does_not_fit'
