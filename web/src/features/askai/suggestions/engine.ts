// The only code that changes a note's pending suggestions, or applies them.

import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { findOpenEditorByEditor } from '@/features/note'
import { cellText, listOrEmpty, recordOrEmpty, userEdit, type NodeAttrs } from '@/features/note/blocks'
import { guardHolds, guardsOverlap, withGuardFingerprint } from './guards'
import { applyNoteEdits, isEmptyRange, rangesOverlap } from './note-edits'
import { askAiSuggestionsKey, getPendingSuggestions, type SuggestionAction } from './plugin'
import type { AskAiSuggestion, NoteEdit, SuggestedCells, SuggestionOutcome } from './types'

type CellSuggestion = AskAiSuggestion & { cells: SuggestedCells }

const idsOf = (suggestions: readonly AskAiSuggestion[]) => suggestions.map(({ id }) => id)

const removesRowOf = (removal: AskAiSuggestion, cells: AskAiSuggestion) =>
  removal.kind === 'rowRemoval' && cells.kind === 'cells' && removal.guard.from === cells.guard.from

/** A section is hidden while its removal is pending, and so would be a row or a move suggested for it. */
const hides = (removal: AskAiSuggestion, { guard }: AskAiSuggestion) =>
  removal.kind === 'removal' && guard.mode === 'node' && rangesOverlap(removal.guard, guard)

/** The place, and all that the doctor sees. */
export const appearanceOf = ({ kind, guard: { from, to }, view, row }: AskAiSuggestion) =>
  JSON.stringify([kind, from, to, view, row])

const isCompletedBy = ({ row }: AskAiSuggestion, item: AskAiSuggestion) =>
  !!row && Object.entries(row.values).every(([key, value]) => item.row?.values[key] === value)

/**
 * A later reply that adds the same entry corrects it: accepting both would prescribe it twice. Within a reply, they are the
 * steps of a tapered dose, unless the second one completes the first.
 */
const correctsAddition = (old: AskAiSuggestion, item: AskAiSuggestion) =>
  !!item.addedName &&
  old.addedName === item.addedName &&
  old.sectionKey === item.sectionKey &&
  (old.messageId !== item.messageId || isCompletedBy(old, item))

/** "Pan 40 mg Tablet" and "Pan 20 mg Tablet" are the same medicine. */
export const withoutStrength = (name: string) => name.replace(/ \d\S*( (mg|mcg|µg|g|ml|iu)\b)?/gi, '')

/** How the entries and the paragraphs of a new section begin. The dose may be what was corrected. */
function beginningsOf({ view: { section } }: AskAiSuggestion) {
  const begin = (text = '') => withoutStrength(text).split(' ', 3).join(' ')
  const { lines = [], table } = section ?? {}
  const isItem = (line: string) => line.startsWith('•')
  return {
    entries: [...(table?.rows.map(([name]) => name) ?? []), ...lines.filter(isItem)].map(begin),
    paragraphs: lines.filter((line) => !isItem(line)).map(begin),
  }
}

/** A later reply's section of the same title is a new version, unless it lacks an entry of the first. */
function isVersionOfSection(old: AskAiSuggestion, item: AskAiSuggestion): boolean {
  if (item.kind !== 'section' || old.kind !== 'section' || old.messageId === item.messageId) return false
  if (old.view.section?.title !== item.view.section?.title) return false
  const [first, second] = [beginningsOf(old), beginningsOf(item)]
  return first.entries.length
    ? first.entries.every((entry) => second.entries.includes(entry))
    : first.paragraphs.some((paragraph) => second.paragraphs.includes(paragraph))
}

/** New suggestions replace the pending ones that they overlap, correct or repeat. A retried reply repeats its own. */
export function addSuggestions(editor: Editor, items: readonly AskAiSuggestion[]): { superseded: string[] } {
  const isSuperseded = (old: AskAiSuggestion) =>
    items.some(
      (item) =>
        hides(old, item) ||
        (guardsOverlap(old.guard, item.guard) && !removesRowOf(item, old)) ||
        correctsAddition(old, item) ||
        isVersionOfSection(old, item) ||
        appearanceOf(old) === appearanceOf(item),
    )
  const superseded = idsOf(getPendingSuggestions(editor.state).filter(isSuperseded))
  dispatchQuietly(editor, { type: 'add', items, superseded })
  return { superseded }
}

export function dismissSuggestions(editor: Editor, ids: readonly string[]): void {
  dispatchQuietly(editor, { type: 'remove', ids })
}

/** Takes the focus from a text that is replaced, since the caret would go on to the next section. */
function leaveReplacedText({ state, view }: Editor, ids: readonly string[]): void {
  const { head } = state.selection
  const edits = getPendingSuggestions(state).flatMap((item) => (ids.includes(item.id) ? item.edits : []))
  if (edits.some(({ kind, from, to }) => kind === 'blocks' && from < head && head < to)) view.dom.blur()
}

/** Applies all of them as one undo step, or none. */
export function acceptSuggestions(editor: Editor, ids: readonly string[]): SuggestionOutcome {
  leaveReplacedText(editor, ids)
  const { doc, tr } = editor.state
  const pending = getPendingSuggestions(editor.state)
  const targets = pending.filter(({ id }) => ids.includes(id))
  const refusal = refusalOf(editor, targets)
  if (refusal) return refusal

  // Operation indexes restart with each request; insertions at one point must keep the order in which they are shown
  const edits = targets
    .flatMap((target) => editsOf(doc, target).toSorted((a, b) => a.index - b.index))
    .map((edit, index) => ({ ...edit, index }))
  try {
    applyNoteEdits(tr, edits)
  } catch {
    dismissSuggestions(editor, ids)
    return 'does_not_fit'
  }
  const orphans = pending.filter((other) => targets.some((target) => removesRowOf(target, other)))
  commit(editor, tr, targets, { type: 'remove', ids: [...ids, ...idsOf(orphans)] })
  return 'accepted'
}

/** Accepts some columns of a row's suggestion. The others stay pending. */
export function acceptSuggestionCells(
  editor: Editor,
  id: string,
  keys: readonly string[],
): SuggestionOutcome {
  const suggestion = pendingCells(editor, id)
  if (!suggestion) return 'gone'
  const refusal = refusalOf(editor, [suggestion])
  if (refusal) return refusal
  const { cells } = suggestion
  const taken = cells.changes
    .filter(({ key, becauseOf }) => [key, ...becauseOf].some((one) => keys.includes(one)))
    .map(({ key }) => key)
  if (!taken.length) return 'gone'

  const { doc, tr } = editor.state
  applyNoteEdits(tr, [cellsEdit(doc, suggestion.guard.from, cells, taken)])
  commit(editor, tr, [suggestion], withoutColumns(tr.doc, suggestion, taken, takesExtra(cells, taken)))
  return 'accepted'
}

export function dismissSuggestionCells(editor: Editor, id: string, keys: readonly string[]): void {
  const suggestion = pendingCells(editor, id)
  if (!suggestion) return
  const { extraWith } = suggestion.cells
  const dropsExtra = extraWith !== null && keys.includes(extraWith)
  dispatchQuietly(editor, withoutColumns(editor.state.doc, suggestion, keys, dropsExtra))
}

const pendingCells = (editor: Editor, id: string) =>
  getPendingSuggestions(editor.state).find((item): item is CellSuggestion => item.id === id && !!item.cells)

/** Also dismisses the targets that are no longer valid. */
function refusalOf(editor: Editor, targets: readonly AskAiSuggestion[]): SuggestionOutcome | undefined {
  if (!targets.length) return 'gone'
  if (!editor.isEditable) return 'not_editable'
  const changed = targets.filter(({ guard }) => !guardHolds(editor.state.doc, guard))
  if (!changed.length) return undefined
  dismissSuggestions(editor, idsOf(changed))
  return 'target_changed'
}

/** Moves and cell changes are made from the node as it is now, with what the doctor has typed since. */
function editsOf(doc: Node, { kind, guard: { from }, edits, cells, row }: AskAiSuggestion): NoteEdit[] {
  if (row) return edits.map((edit) => withoutDeletedColumns(doc, edit, Object.keys(row.values)))
  if (cells)
    return [
      cellsEdit(
        doc,
        from,
        cells,
        cells.changes.map(({ key }) => key),
      ),
    ]
  if (kind !== 'move') return edits
  const section = doc.nodeAt(from)
  const destination = edits.find(isEmptyRange)?.from
  if (!section || destination === undefined) return []
  const moved = section.type.create({ ...section.attrs, editedByUser: true }, section.content, section.marks)
  return [
    { index: 0, kind: 'blocks', from, to: from + section.nodeSize, nodes: [] },
    { index: 0, kind: 'blocks', from: destination, to: destination, nodes: [moved] },
  ]
}

const takesExtra = ({ extraWith }: SuggestedCells, keys: readonly string[]) =>
  extraWith === null || keys.includes(extraWith)

/** The doctor may have deleted a column since. A value in it would not be shown, but published. */
const deletedColumnsAt = (doc: Node, rowPosition: number) =>
  listOrEmpty(doc.resolve(rowPosition).parent.attrs.hiddenColumns).map(cellText)

function withoutDeletedColumns(doc: Node, edit: NoteEdit, filledKeys: readonly string[]): NoteEdit {
  const deleted = deletedColumnsAt(doc, edit.from).filter((key) => filledKeys.includes(key))
  const emptied = Object.fromEntries(deleted.map((key) => [key, '']))
  if (edit.kind === 'attrs') return { ...edit, attrs: { ...edit.attrs, ...emptied } }
  if (edit.kind !== 'blocks') return edit
  return { ...edit, nodes: edit.nodes.map((row) => row.type.create({ ...row.attrs, ...emptied })) }
}

function cellsEdit(doc: Node, from: number, cells: SuggestedCells, keys: readonly string[]): NoteEdit {
  let attrs: NodeAttrs = { ...doc.nodeAt(from)?.attrs, ...(takesExtra(cells, keys) && cells.extra) }
  const deleted = deletedColumnsAt(doc, from)
  const taken = cells.changes.filter(({ key }) => keys.includes(key) && !deleted.includes(key))
  for (const { key, value, custom, idAttr } of taken) {
    const patch = custom
      ? { customFields: { ...recordOrEmpty(attrs.customFields), [key]: value } }
      : { [key]: value, ...(idAttr && { [idAttr]: '' }) }
    attrs = { ...attrs, ...patch }
  }
  return { index: 0, kind: 'attrs', from, to: from + 1, attrs }
}

/** Replaces the suggestion by a smaller one with the same id, or removes it when no column is left. */
function withoutColumns(
  doc: Node,
  suggestion: CellSuggestion,
  keys: readonly string[],
  dropsExtra: boolean,
): SuggestionAction {
  const { id, cells, guard } = suggestion
  const changes = cells.changes.filter(({ key }) => !keys.includes(key))
  if (!changes.length) return { type: 'remove', ids: [id] }
  const rest = {
    ...suggestion,
    cells: dropsExtra ? { changes, extra: {}, extraWith: null } : { ...cells, changes },
    guard: withGuardFingerprint(doc, {
      ...guard,
      keys: guard.keys?.filter((key) => key === guard.nameKey || !keys.includes(key)) ?? [],
    }),
  }
  return { type: 'add', items: [rest], superseded: [id] }
}

function dispatchQuietly({ state, view }: Editor, action: SuggestionAction): void {
  view.dispatch(state.tr.setMeta(askAiSuggestionsKey, action).setMeta('addToHistory', false))
}

function commit(
  editor: Editor,
  tr: Transaction,
  accepted: readonly AskAiSuggestion[],
  action: SuggestionAction,
): void {
  for (const { kind, guard } of accepted)
    if (kind !== 'section' && kind !== 'move') markEdited(tr, guard.from + 1)
  editor.view.dispatch(closeHistory(tr).setMeta(askAiSuggestionsKey, action).setMeta(userEdit, true))
  // So that what is typed next is undone separately
  editor.view.dispatch(closeHistory(editor.state.tr))
  void findOpenEditorByEditor(editor)?.save()
}

/** Marks the section that held the position before the transaction, unless it is gone. */
function markEdited(tr: Transaction, position: number): void {
  const $position = tr.before.resolve(Math.min(position, tr.before.content.size))
  if (!$position.depth || $position.node(1).type.name !== 'sectionBlock') return
  const { pos, deleted } = tr.mapping.mapResult($position.before(1), 1)
  if (!deleted && tr.doc.nodeAt(pos)?.type.name === 'sectionBlock')
    tr.setNodeAttribute(pos, 'editedByUser', true)
}
