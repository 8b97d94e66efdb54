// The two tools that propose changes. Neither changes the note: the doctor accepts or dismisses each suggestion.
//
// An edit goes through three stages, and the first refusal ends it with nothing suggested:
//   compile/  the agent's JSON Patch  →  operations on sections, rows and cells
//   plan/     those operations        →  edits at positions of the editor's document
//   suggest/  those edits             →  suggestions, each with its guard and what its card shows

import type { Editor } from '@tiptap/core'
import { counted } from '@common/counted.ts'
import type { ClientToolContext } from '@/features/agent'
import { cellTextOf } from '@/features/note/blocks'
import {
  addSuggestions,
  appearanceOf,
  dismissSuggestionCells,
  getPendingSuggestions,
  NoteToolError,
  preloadSuggestionCards,
  scrollToFirstSuggestion,
  type AskAiSuggestion,
  type NoteEdit,
} from '../suggestions'
import { checkBaseVersions, type EditNoteInput } from './base-versions'
import type { CompiledNoteOp } from './compile/ops'
import {
  noteVersion,
  sectionNames,
  staleNoteError,
  suggestionSummaryOf,
  toAgentSection,
} from './model/agent-sections'
import { rememberOrder } from './model/order-as-read'
import { sectionByKey, splitNoteSections } from './model/segments'
import { sectionTable, tableRowsOf } from './model/tables'
import { changedSinceRead, wasToldOfChange } from './model/version-as-read'
import { foundMedicineName } from './search-medicine'
import { buildSuggestion } from './suggest/build-suggestion'
import type { BuildContext } from './suggest/sketch'
import { sectionRemovalSuggestion, sketchSuggestions } from './suggest/sketches'
import { resolveTargetNote } from './target-note'

/**
 * Ends in a colon because the summary of the replaced suggestion is appended to it.
 */
const REPLACED =
  'This replaces an earlier suggestion, which the doctor can no longer accept. Only if the doctor wants both changes, suggest both in one call:'

const STILL_OFFERED =
  'This earlier suggestion is still on offer. Only if the doctor wants the new one instead, ask them to dismiss it:'

const NOTHING_CHANGES =
  'Nothing was suggested: the note already reads like that, or this cannot be changed here, such as the code of a diagnosis.'

/**
 * `base_version` is the version of the whole note, as `noteVersion` computes it, not that of the
 * one section.
 */
interface RemoveSectionInput {
  document_id: string
  section_key: string
  base_version: string
}

/** No `await` may follow this, so that all positions refer to one state of the document. */
async function openTarget(
  sessionId: string,
  documentId: string,
  { signal, requestId, messageId }: ClientToolContext,
) {
  // Both awaits happen here, before a caller reads any position.
  await preloadSuggestionCards()
  const target = await resolveTargetNote(sessionId, documentId, signal)
  // A call that was aborted during the awaits ends here, before its caller can add a suggestion.
  signal.throwIfAborted()
  return { ...target, sessionId, requestId, messageId }
}

export async function editNote(sessionId: string, input: EditNoteInput, call: ClientToolContext) {
  const target = await openTarget(sessionId, input.document_id, call)
  // The target is left out because `checkBaseVersions` deals with its versions. When this finds a
  // change, it also marks the reply as told, so without `!changed` the very call that reports the
  // change would already count as the correction.
  const changed = changedSinceRead(sessionId, call.messageId, target.documentId)
  // Suggestions replace those of earlier replies, and a correction must replace those of its own
  const isCorrecting = !changed && wasToldOfChange(call.messageId)
  // A reply "m1" goes on as "m1 corrected", so its earlier suggestions count as those of another
  // reply.
  const messageId = isCorrecting ? `${call.messageId} corrected` : call.messageId
  const context = { ...target, messageId, sections: splitNoteSections(target.editor.state.doc) }
  const foundName = (id: string) => foundMedicineName(sessionId, id)
  const { ops, plan } = checkBaseVersions({ ...context, foundName }, input)
  // Must run before `pending` is read below, or a suggestion withdrawn here could also be reported
  // as lost or still on offer.
  dismissRevertedCells(context, ops, plan.edits)
  const suggestions = sketchSuggestions(context, ops, plan.edits).map((sketch) =>
    buildSuggestion(context, sketch),
  )
  call.progress({
    message: `Suggesting ${counted(suggestions.length, 'change')}…`,
  })
  // Read before `offer`, which returns only the ids of what it replaced. The warnings need the
  // summaries, and the new suggestions must not be among these.
  const pending = getPendingSuggestions(target.editor.state)
  const result = offer(target, suggestions)
  // Replaced suggestions whose change is in none of the new ones. If the old one changed dose and
  // frequency of a row and the new one changes only the dose, the frequency is lost and the agent
  // is warned.
  const lost = pending.filter(
    (old) =>
      result.superseded?.includes(old.id) &&
      // The version that replaces a new section has all of its rows
      !(old.kind === 'section' && old.view.section?.table) &&
      !suggestions.some((item) => includesChange(item, old)),
  )
  // Suggestions of other replies that remain for rows of a section in which this call also
  // suggests a row. Those with the same message id are meant to stand side by side, so they give
  // no warning.
  const otherRows = pending.filter(
    (old) =>
      !result.superseded?.includes(old.id) &&
      old.messageId !== messageId &&
      suggestions.some(({ row, sectionKey }) => row && old.row && sectionKey === old.sectionKey),
  )
  const warnings = [
    ...(changed ? [changed] : []),
    ...plan.warnings,
    ...(suggestions.length ? [] : [NOTHING_CHANGES]),
    ...lost.map(({ summary }) => `${REPLACED} ${summary}`),
    ...otherRows.map(({ summary }) => `${STILL_OFFERED} ${summary}`),
  ]
  return { ...result, ...(warnings.length > 0 && { warnings }) }
}

/**
 * Cell suggestions are compared by the columns they change, not by value: a new dose counts as
 * including the old dose. All others must look the same.
 */
function includesChange(item: AskAiSuggestion, old: AskAiSuggestion): boolean {
  if (!old.cells) return appearanceOf(item) === appearanceOf(old)
  // Another start position means another row, whose equal column keys prove nothing. The empty
  // list then fails the check below.
  const keys = item.guard.from === old.guard.from ? item.cells?.changes.map(({ key }) => key) : []
  return old.cells.changes.every(({ key }) => keys?.includes(key))
}

/** Where the agent writes what a cell already holds, an earlier suggestion for that cell is withdrawn. */
function dismissRevertedCells({ editor, sections }: BuildContext, ops: CompiledNoteOp[], edits: NoteEdit[]) {
  for (const op of ops) {
    // Gives false for every other operation, so only cells of typed tables go further.
    const table = op.op === 'set_cell' && sectionTable(sectionByKey(sections, op.section))
    if (!table || table.kind !== 'typed') continue
    // `op.row` counts rows without the header, as `tableRowsOf` does. Both `!` rely on the
    // operations having been compiled against these same sections.
    const { pos, node } = tableRowsOf(table)[op.row]!
    const column = table.columns.find(({ key }) => key === op.column)!
    const edit = edits.find(({ kind, from }) => kind === 'attrs' && from === pos)
    // The planned edit holds the attributes that the row would get. If the note says "5 mg", a
    // pending suggestion says "10 mg" and the agent writes "5 mg", the texts match and the "10 mg"
    // is withdrawn. Without a planned edit for the row, nothing is withdrawn.
    if (edit?.kind !== 'attrs' || cellTextOf(edit.attrs, column) !== cellTextOf(node.attrs, column)) continue
    // Read again for each operation, since an earlier round may have dismissed something.
    const pending = getPendingSuggestions(editor.state).find(
      ({ cells, guard }) => cells && guard.from === pos,
    )
    // Names only this column, as the suggestion may also change other cells of the row.
    if (pending) dismissSuggestionCells(editor, pending.id, [op.column])
  }
}

export async function removeSection(sessionId: string, input: RemoveSectionInput, call: ClientToolContext) {
  const { section_key } = input
  const target = await openTarget(sessionId, input.document_id, call)
  const sections = splitNoteSections(target.editor.state.doc)
  const section = sectionByKey(sections, section_key)
  // Checked before the version, so an unknown key is answered with the sections that do exist.
  if (!section) {
    const data = { section_key, sections: sectionNames(sections) }
    throw new NoteToolError('invalid_section', `There is no section "${section_key}" in this note.`, data)
  }
  if (section.kind !== 'block') {
    const message = `"${section_key}" is free text outside any section; edit it with edit_note instead.`
    throw new NoteToolError('invalid_section', message, { section_key })
  }
  const current = sections.map(toAgentSection)
  // Any changed or moved section can alter this version, so a removal is refused even when the
  // change was elsewhere in the note.
  if (input.base_version !== noteVersion(current)) {
    const message =
      'The note changed since you read it. Here are the current sections; check again before removing.'
    // The error tells the agent the current order, so later index checks must compare with this
    // one.
    rememberOrder(target.editor, current)
    throw staleNoteError(target.documentId, current, message)
  }
  const suggestion = buildSuggestion({ ...target, sections }, sectionRemovalSuggestion(section))
  call.progress({ message: 'Suggesting the removal…' })
  return offer(target, [suggestion])
}

/**
 * The last step of both tools. `superseded` is left out when nothing was replaced, so callers must
 * expect it to be undefined.
 */
function offer(
  { editor, documentId }: { editor: Editor; documentId: string },
  suggestions: AskAiSuggestion[],
) {
  const { superseded } = addSuggestions(editor, suggestions)
  scrollToFirstSuggestion(
    editor,
    suggestions.map(({ id }) => id),
  )
  return {
    document_id: documentId,
    status: 'suggested',
    suggestions: suggestions.map(suggestionSummaryOf),
    ...(superseded.length > 0 && { superseded }),
  }
}
