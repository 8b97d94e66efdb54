import type { Editor } from '@tiptap/core'
import type { AskAiSuggestion, GuardTarget, NoteEdit, Range, SuggestionKind } from '../../suggestions'
import type { NoteSegment } from '../model/segments'
import type { SectionTableRef } from '../model/tables'

export interface BuildContext extends Pick<
  AskAiSuggestion,
  'sessionId' | 'documentId' | 'requestId' | 'messageId'
> {
  editor: Editor
  sections: readonly NoteSegment[]
}

/** A suggestion before its id and fingerprint. A missing view or summary is derived from the edits. */
export interface SuggestionSketch extends Partial<
  Pick<AskAiSuggestion, 'view' | 'summary' | 'cells' | 'row' | 'addedName'>
> {
  kind: SuggestionKind
  /** The index of its operation. */
  index: number
  edits: NoteEdit[]
  guard: GuardTarget
  sectionKey?: string | undefined
  table?: SectionTableRef | undefined
  /** Names the row of a "cells" suggestion. */
  rowTitle?: string
}

export const contentGuard = ({ from, to }: Range): GuardTarget => ({ from, to, mode: 'content' })

export const nodeGuard = (pos: number, mode: 'node' | 'title' = 'node'): GuardTarget => ({
  from: pos,
  to: pos + 1,
  mode,
})

/** The nodes that an edit inserts. */
export const nodesOf = (edit: NoteEdit) => ('nodes' in edit ? edit.nodes : [])
