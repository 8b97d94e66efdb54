// The third stage of an edit: the planned edits are grouped into what the doctor accepts or dismisses as one.

import type { Node } from '@tiptap/pm/model'
import { cellText } from '@/features/note/blocks'
import {
  getPendingSuggestions,
  guardsOverlap,
  type AskAiSuggestion,
  type NoteEdit,
  type SuggestionKind,
} from '../../suggestions'
import type { CompiledNoteOp, OpOf } from '../compile/ops'
import { codedEntryNamedAt, EMPTY_CODING } from '../model/coded-entries'
import {
  ancestorAt,
  isEmptyParagraph,
  isSectionBlock,
  rangeOf,
  sectionByKey,
  sectionKindOf,
  sectionTitleOf,
  type BlockSegment,
} from '../model/segments'
import { diagnosisSuggestions } from './diagnosis-sketches'
import { contentGuard, nodeGuard, nodesOf, type BuildContext, type SuggestionSketch } from './sketch'
import { tableSuggestions } from './table-sketches'
import { sectionLabel, sectionLine, sectionPreview } from './texts'

/**
 * Gives each operation the edits that carry its index, then merges, resets codes and takes over
 * pending cells. Merging comes first so that a coded name touched by two merged edits is reset
 * once. Every position refers to the document as it is now, since no edit has been applied yet.
 */
export function sketchSuggestions(
  context: BuildContext,
  ops: readonly CompiledNoteOp[],
  edits: readonly NoteEdit[],
): SuggestionSketch[] {
  const sketches = ops.flatMap((op, index) =>
    suggestionsForOp(
      context,
      op,
      edits.filter((edit) => edit.index === index),
      edits.filter((edit) => edit.index !== index),
    ),
  )
  const pending = getPendingSuggestions(context.editor.state)
  return mergeAdjacentSuggestions(sketches).map((sketch) =>
    withPendingCells(pending, withoutStaleCodes(context.editor.state.doc, sketch)),
  )
}

/** A new suggestion for a row replaces the pending one, so it takes over its other cells, unless the name changes. */
function withPendingCells(pending: readonly AskAiSuggestion[], sketch: SuggestionSketch): SuggestionSketch {
  const { cells, guard } = sketch
  // A guard for cells starts at its row, so an equal start means the same row.
  const earlier = pending.find((other) => other.cells && other.guard.from === guard.from)
  if (!earlier?.cells || !cells || cells.extraWith) return sketch
  const keys = cells.changes.map(({ key }) => key)
  // The new value wins where both change a cell. If the pending suggestion changes A and B and the
  // new one B, the result has the old A and the new B. The guard lists the keys of both, since the
  // result now depends on all those cells.
  const kept = earlier.cells.changes.filter(({ key }) => !keys.includes(key))
  return {
    ...sketch,
    cells: {
      changes: [...kept, ...cells.changes],
      extra: { ...earlier.cells.extra, ...cells.extra },
      extraWith: earlier.cells.extraWith,
    },
    guard: { ...guard, keys: [...new Set([...(earlier.guard.keys ?? []), ...(guard.keys ?? [])])] },
  }
}

function suggestionsForOp(
  context: BuildContext,
  op: CompiledNoteOp,
  edits: NoteEdit[],
  otherEdits: NoteEdit[],
): SuggestionSketch[] {
  const [edit] = edits
  // An operation for which nothing was planned yields no suggestion.
  if (!edit) return []
  const { doc } = context.editor.state
  const base = { index: edit.index, edits }
  // The assertion needs the operation's section to be in the context. An unknown key would give
  // undefined and fail later, where the section is used.
  const sectionOf = (key: string) => sectionByKey(context.sections, key)!

  switch (op.op) {
    case 'set_title':
    case 'str_replace':
      // An attribute edit is either a new title, when it starts at a section block, or a change to
      // a table row. Other edits change text.
      if (edit.kind !== 'attrs') return [textSuggestion(doc, edit)]
      if (!isSectionBlock(doc.nodeAt(edit.from)))
        return tableSuggestions(doc, sectionOf(op.section), op.op, edit)
      return [{ ...base, kind: 'title', guard: nodeGuard(edit.from, 'title') }]
    case 'remove_row': {
      const section = sectionOf(op.section) as BlockSegment
      // An attribute edit empties the table's only row
      if (edit.kind === 'attrs' && !outlivesItsRow(context, section, otherEdits))
        return [sectionRemovalSuggestion(section, edit.index)]
      // By the time it is accepted it may have neighbours. If not, the schema puts an empty row in its place.
      const { index, from, to } = edit
      return tableSuggestions(doc, section, op.op, { index, from, to, kind: 'blocks', nodes: [] })
    }
    case 'set_cell':
    case 'replace_row':
    case 'add_row':
      return tableSuggestions(doc, sectionOf(op.section), op.op, edit)
    case 'insert_after': {
      // Guards the block that the addition follows. For an insertion at 50 after a node of size
      // 20, the guard is 30 to 50. With no node before it, the guard is empty.
      const from = edit.from - (doc.resolve(edit.from).nodeBefore?.nodeSize ?? 0)
      return [
        { ...base, kind: 'addition', sectionKey: op.section, guard: contentGuard({ from, to: edit.from }) },
      ]
    }
    case 'replace_body': {
      const section = sectionOf(op.section)
      // A diagnosis list is split so that each change can be decided alone. Any other rewritten
      // body is accepted or dismissed whole.
      if (sectionKindOf(section) === 'DIAGNOSIS') return diagnosisSuggestions(section, op.payload, edit.index)
      return [{ ...base, kind: 'narrative', sectionKey: op.section, guard: contentGuard(edit) }]
    }
    case 'append':
    case 'add_section':
    case 'copy_section':
      // Each inserted section becomes its own suggestion, so one can be accepted without the rest.
      return edits.map((insertion) =>
        newSectionSuggestion(insertion, op.op === 'copy_section' ? 'Copy' : 'Add'),
      )
    case 'move_section':
      return [moveSuggestion(context, op, edits)]
    case 'test':
    case 'test_version':
      return []
  }
}

/** The section also holds text, or something is about to be added to it. */
function outlivesItsRow(
  { editor }: BuildContext,
  { node, pos, end }: BlockSegment,
  otherEdits: NoteEdit[],
): boolean {
  // An edit with equal ends inserts without replacing. It counts only strictly inside the section:
  // for one from 100 to 140, an insertion at 120 keeps it alive, but one at 100 or 140 lands
  // beside it. Pending suggestions count too, as they may still be accepted. Above them, one
  // non-empty child is allowed for the table itself.
  const edits = [...otherEdits, ...getPendingSuggestions(editor.state).flatMap(({ edits }) => edits)]
  return (
    node.children.filter((child) => !isEmptyParagraph(child)).length > 1 ||
    edits.some(({ from, to }) => from === to && pos < from && from < end)
  )
}

/**
 * Widens the guard from the edited characters to the unit that the doctor reads: the whole
 * diagnosis when the edit lies in a line item, otherwise the enclosing node. Block edits already
 * cover whole nodes and keep their range. Other edits must lie inside a node, since before()
 * throws at the top level.
 */
function textSuggestion(doc: Node, edit: NoteEdit): SuggestionSketch {
  const base = { index: edit.index, edits: [edit] }
  if (edit.kind === 'blocks') return { ...base, kind: 'text', guard: contentGuard(edit) }
  const item = ancestorAt(doc, edit.from, 'lineItem')
  if (item) return { ...base, kind: 'diagnosis', guard: contentGuard(rangeOf(item)) }
  const $from = doc.resolve(edit.from)
  return { ...base, kind: 'text', guard: contentGuard({ from: $from.before(), to: $from.after() }) }
}

const SINGLE_KINDS = ['FOLLOW_UP', 'IP_ADMISSION']

function newSectionSuggestion(edit: NoteEdit, verb: 'Add' | 'Copy'): SuggestionSketch {
  const node = nodesOf(edit)[0]!
  // The node is not in the document yet, so its segment has no key and counts positions from the
  // node itself. Only the first node of the insertion is previewed.
  const section = sectionPreview({ kind: 'block', node, key: '', index: 0, pos: 0, end: node.nodeSize })
  return {
    kind: 'section',
    index: edit.index,
    edits: [edit],
    // Not the key of the section that happens to follow
    sectionKey: '',
    guard: { from: edit.from, to: edit.from, mode: 'position' },
    view: { before: '', after: sectionLine(section), sectionName: 'note', section },
    summary: `${verb} section "${section.title}"`,
    // A note has only one follow-up or admission, but there may be more advice
    ...(SINGLE_KINDS.includes(cellText(node.attrs.kind)) && { addedName: cellText(node.attrs.kind) }),
  }
}

/**
 * All edits of a move stay in one suggestion, because accepting only some of them could leave the
 * section in both places or in neither. A target key that matches no current section is worded as
 * a new section, and a missing one means the end of the note.
 */
function moveSuggestion(
  { sections }: BuildContext,
  op: OpOf<'move_section'>,
  edits: NoteEdit[],
): SuggestionSketch {
  const section = sectionByKey(sections, op.section)!
  const title = sectionTitleOf(section)
  const next = sectionByKey(sections, op.before)
  const label =
    op.before === undefined
      ? 'Move to the end of the note'
      : `Move above ${next ? sectionLabel(next) : 'a new section'}`
  return {
    kind: 'move',
    index: edits[0]!.index,
    edits,
    sectionKey: section.key,
    guard: nodeGuard(section.pos),
    view: { before: title, after: label, sectionName: title },
    summary: `${label} "${title}"`,
  }
}

/**
 * Brings its own view and summary, so no trial run is needed and it is never merged with a
 * neighbour. The guard spans the whole section, which ties the removal to everything that would be
 * lost. The index matters only to callers that have an operation.
 */
export function sectionRemovalSuggestion(segment: BlockSegment, index = 0): SuggestionSketch {
  const range = rangeOf(segment)
  const section = sectionPreview(segment)
  const sectionName = sectionLabel(segment)
  return {
    kind: 'removal',
    index,
    edits: [{ ...range, index, kind: 'blocks', nodes: [] }],
    sectionKey: segment.key,
    guard: contentGuard(range),
    view: { before: sectionLine(section), after: 'Remove this section', sectionName, section },
    summary: `Remove section "${sectionName}"`,
  }
}

/** The new row that fills a table's empty one comes before those below it, as in a tapered dose. */
const placeOf = ({ guard, edits, addedName }: SuggestionSketch) =>
  guard.from - Number(addedName !== undefined && edits[0]?.kind === 'attrs')

const MERGED_KINDS = new Set<SuggestionKind>(['text', 'addition', 'narrative', 'diagnosis', 'title'])

/** Changes to the same text become one suggestion, since accepting one would withdraw the other. */
function mergeAdjacentSuggestions(sketches: readonly SuggestionSketch[]): SuggestionSketch[] {
  // A ready-made view describes one change only and would be wrong for a merged suggestion.
  // Without one, the view is derived later from all the merged edits.
  const canMerge = ({ kind, view }: SuggestionSketch) => MERGED_KINDS.has(kind) && !view
  const merged: SuggestionSketch[] = []
  // Sorting lets each sketch be compared with the last merged one alone. Guards of 10 to 30, 20 to
  // 40 and 35 to 50 end up as one of 10 to 50, although the first and the third do not touch.
  // Equal places keep the order of the operations.
  for (const sketch of sketches.toSorted((a, b) => placeOf(a) - placeOf(b) || a.index - b.index)) {
    const last = merged.at(-1)
    if (!last || !canMerge(last) || !canMerge(sketch) || !guardsOverlap(last.guard, sketch.guard)) {
      merged.push(sketch)
      continue
    }
    // Different kinds have no common wording, so the result counts as a rewrite. The lowest index
    // stands for the group in errors. A title or node guard becomes a content guard here, and
    // addedName is dropped.
    merged[merged.length - 1] = {
      kind: last.kind === sketch.kind ? last.kind : 'narrative',
      index: Math.min(last.index, sketch.index),
      edits: [...last.edits, ...sketch.edits],
      guard: contentGuard({ from: last.guard.from, to: Math.max(last.guard.to, sketch.guard.to) }),
      sectionKey: last.sectionKey ?? sketch.sectionKey,
      table: last.table ?? sketch.table,
    }
  }
  return merged
}

/** A catalogue code belongs to the name that it was chosen for. */
function withoutStaleCodes(doc: Node, sketch: SuggestionSketch): SuggestionSketch {
  // Keyed by the position of the entry, so two edits within one name add a single reset.
  const uncoding = new Map<number, NoteEdit>()
  for (const edit of sketch.edits) {
    const { index, from, to } = edit
    // A text edit that puts back the same words keeps the code. An inline edit is always taken as
    // a change.
    const changesWords =
      edit.kind === 'inline' || (edit.kind === 'text' && edit.text !== doc.textBetween(from, to))
    const entry = changesWords ? codedEntryNamedAt(doc, from) : undefined
    if (!entry) continue
    // An attribute edit carries the full set, so the other attributes are copied and only the
    // coding is overwritten.
    const attrs = { ...entry.node.attrs, ...EMPTY_CODING.get(entry.node.type.name) }
    uncoding.set(entry.pos, { index, kind: 'attrs', from: entry.pos, to: entry.pos + 1, attrs })
  }
  return { ...sketch, edits: [...sketch.edits, ...uncoding.values()] }
}
