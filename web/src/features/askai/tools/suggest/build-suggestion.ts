/*
 * Completes a sketch into the suggestion that the doctor sees, with a new id, the ids of its
 * request and a fingerprint of the guarded content. Unless the sketch brings its own view, the
 * edits run on a scratch transform and the texts before and after are read from the two documents,
 * so the open note does not change. The one-line summary is then worded from the view, unless the
 * sketch has one.
 */
import type { Editor } from '@tiptap/core'
import { Fragment, type Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { cellText } from '@/features/note/blocks'
import {
  applyNoteEdits,
  invalidPatch,
  withGuardFingerprint,
  type AskAiSuggestion,
  type NoteEdit,
  type SuggestionView,
} from '../../suggestions'
import { sectionAtPos, sectionByKey } from '../model/segments'
import { nodesOf, type BuildContext, type SuggestionSketch } from './sketch'
import {
  cutSummary,
  joinFilled,
  lineItemAttributes,
  lineItemNameText,
  lineItemText,
  rowSummary,
  sectionLabel,
} from './texts'

export function buildSuggestion(context: BuildContext, sketch: SuggestionSketch): AskAiSuggestion {
  const { editor, sections, sessionId, documentId, requestId, messageId } = context
  const { kind, edits, guard, cells, row, addedName, sectionKey } = sketch
  // A guard starts just before its node, so one position further lies inside it. Only an undefined
  // key falls back to the position: an empty key is looked up as it is.
  const section =
    sectionKey === undefined ? sectionAtPos(sections, guard.from + 1) : sectionByKey(sections, sectionKey)
  const view = sketch.view ?? { ...describeChange(editor, sketch), sectionName: sectionLabel(section) }
  return {
    id: crypto.randomUUID(),
    sessionId,
    documentId,
    requestId,
    messageId,
    sectionKey: section?.key ?? '',
    kind,
    view,
    summary: sketch.summary ?? summaryOf(sketch, view),
    edits,
    guard: withGuardFingerprint(editor.state.doc, guard),
    ...(cells && { cells }),
    ...(row && { row }),
    ...(addedName && { addedName }),
  }
}

/**
 * An edit that the schema refuses becomes an error with the index of its operation, raised before
 * there is a suggestion to accept. Only sketches that need a derived view get here.
 */
function tryOut(doc: Node, { edits, index }: SuggestionSketch): Transform {
  const scratch = new Transform(doc)
  try {
    applyNoteEdits(scratch, edits)
  } catch {
    throw invalidPatch(index, 'The change does not fit the note structure', { reason: 'invalid structure' })
  }
  return scratch
}

function describeChange(editor: Editor, sketch: SuggestionSketch): Omit<SuggestionView, 'sectionName'> {
  const { kind, guard, table, edits } = sketch
  // These carry their values in "cells" or "row", from which the summary is worded. A "cells"
  // sketch has no edits at all, so a trial would show no difference.
  if (kind === 'cells' || kind === 'row') return { before: '', after: '' }
  const { doc } = editor.state
  const { doc: changed, mapping } = tryOut(doc, sketch)
  // The bias of -1 keeps the start in front of anything inserted there, and the end is mapped with
  // 1 to stay behind it. With a guard of 30 to 40 and 12 positions inserted at 40, the new text is
  // read from 30 to 52.
  const from = mapping.map(guard.from, -1)
  const oldNode = doc.nodeAt(guard.from)
  const newNode = changed.nodeAt(from)

  if (kind === 'title')
    return { before: cellText(oldNode?.attrs.displayName), after: cellText(newNode?.attrs.displayName) }
  if (kind === 'addition') return describeAddition(editor, edits)
  if (kind === 'diagnosis') {
    const [name, after] = [lineItemNameText(oldNode), lineItemNameText(newNode)]
    const [details, context] = [lineItemAttributes(oldNode), lineItemAttributes(newNode)]
    // When only the details change, both sides would read the same, so the old details join the
    // old name. The new details are in the context either way.
    return {
      before: name === after && details !== context ? joinFilled([name, details]) : name,
      after,
      context,
    }
  }
  if (table) return { before: rowSummary(table, oldNode), after: rowSummary(table, newNode) }
  return {
    before: markdownOf(editor, doc.slice(guard.from, guard.to).content),
    after: markdownOf(editor, changed.slice(from, mapping.map(guard.to, 1)).content),
    markdown: true,
  }
}

/**
 * Describes the inserted nodes alone, without a trial run. A single line item among them switches
 * the whole text to one plain line per node.
 */
function describeAddition(editor: Editor, edits: readonly NoteEdit[]): Omit<SuggestionView, 'sectionName'> {
  const nodes = edits.flatMap(nodesOf)
  if (nodes.some(({ type }) => type.name === 'lineItem'))
    return { before: '', after: joinFilled(nodes.map(lineItemText), '\n') }
  const groups = edits.map((edit) => markdownOf(editor, Fragment.from(wrappedInList(editor.state.doc, edit))))
  return { before: '', after: joinFilled(groups, '\n\n'), markdown: true }
}

/** Items that join a list are shown with its bullets, or with the numbers that they will have. */
function wrappedInList(doc: Node, edit: NoteEdit): Node | readonly Node[] {
  const $at = doc.resolve(edit.from)
  const { type, attrs } = $at.parent
  if (!type.isInGroup('list')) return nodesOf(edit)
  // The index counts the items before the insertion. In a list that starts at 1, an item inserted
  // after two others is numbered 1 + 2 = 3.
  return type.create({ ...attrs, start: Number(attrs.start ?? 1) + $at.index() }, nodesOf(edit))
}

/** Some parts of a block, such as one procedure of an admission, have no markdown of their own. */
function markdownOf(editor: Editor, content: Fragment): string {
  // The fallback also covers an editor without a markdown serializer. Its space separator keeps
  // the words of neighbouring blocks apart.
  return (
    editor.storage.markdown?.serializer.serialize(content).trim() ||
    content.textBetween(0, content.size, ' ').trim()
  )
}

function summaryOf({ kind, cells, row, rowTitle = '' }: SuggestionSketch, view: SuggestionView): string {
  const { sectionName, context } = view
  const quote = (text: string) => `"${cutSummary(text)}"`
  const [before, after] = [quote(view.before), quote(view.after)]
  // Cells and rows must be handled before the kinds, because their derived view has empty texts
  // and the last line would quote nothing.
  if (cells) {
    const changes = cells.changes.map(({ key, value }) => `${key} → ${quote(value)}`)
    return `In ${sectionName}, row ${quote(rowTitle)}: ${changes.join(', ')}`
  }
  if (row) return `Add to ${sectionName}: ${joinFilled([row.title, ...row.summary])}`
  if (kind === 'title') return `Rename "${view.before}" to "${view.after}"`
  if (kind === 'addition') return `Add to ${sectionName}: ${after}`
  if (kind === 'narrative') return `Rewrite ${sectionName}`
  if (kind === 'diagnosis')
    return `Diagnosis ${before} → ${after}${context ? ` (${cutSummary(context)})` : ''}`
  if (kind === 'removal' || kind === 'rowRemoval') return `Remove from ${sectionName}: ${before}`
  return `In ${sectionName}: ${before} → ${after}`
}
