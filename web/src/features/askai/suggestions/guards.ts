import type { Node } from '@tiptap/pm/model'
import type { Mappable } from '@tiptap/pm/transform'
import { cellText, cellTextOf } from '@/features/note/blocks'
import { isEmptyRange, rangesOverlap } from './note-edits'
import type { AskAiSuggestion, GuardTarget, Range, SuggestionGuard } from './types'

/** Every guard is checked on every keystroke, and nearly all nodes are unchanged by one. */
const serialised = new WeakMap<Node, string>()

function serialise(node: Node): string {
  if (!serialised.has(node)) serialised.set(node, JSON.stringify(node.toJSON()))
  return serialised.get(node)!
}

/** Undefined when the guard's target does not exist in this document. */
export function guardFingerprint(doc: Node, { from, to, mode, keys = [] }: GuardTarget): string | undefined {
  if (from < 0 || from > to || to > doc.content.size) return undefined
  if (mode === 'position') return 'position'
  if (mode === 'content') return `[${doc.slice(from, to).content.content.map(serialise).join()}]`

  const node = doc.nodeAt(from)
  if (!node) return undefined
  const { type, attrs } = node
  // A row that was made for an ordinary table no longer lines up once a column has been added or removed
  if (mode === 'node') return `node:${type.name}${type.name === 'table' ? node.firstChild?.childCount : ''}`
  if (mode === 'title')
    return type.name === 'sectionBlock' ? `title:${cellText(attrs.displayName)}` : undefined
  const values = keys.map((key) => cellTextOf(attrs, { key, origin: key in attrs ? 'builtin' : 'custom' }))
  return JSON.stringify([type.name, ...values])
}

/** A guard without a target never holds. */
export const withGuardFingerprint = (doc: Node, guard: GuardTarget): SuggestionGuard => ({
  ...guard,
  fingerprint: guardFingerprint(doc, guard) ?? '',
})

export const guardHolds = (doc: Node, guard: SuggestionGuard) =>
  guardFingerprint(doc, guard) === guard.fingerprint

const tracksPlaceOnly = ({ mode }: GuardTarget) => mode === 'node' || mode === 'position'

export const guardsOverlap = (a: GuardTarget, b: GuardTarget) =>
  !tracksPlaceOnly(a) && !tracksPlaceOnly(b) && rangesOverlap(a, b)

/** A suggested row fills the empty one of its table. Once the doctor has typed there, it goes below. */
function belowFilledRow(suggestion: AskAiSuggestion, from: number, doc: Node): AskAiSuggestion | undefined {
  const { addedName, edits, guard } = suggestion
  const [edit] = edits
  const row = doc.nodeAt(from)
  if (addedName === undefined || edit?.kind !== 'attrs' || !row) return undefined
  if (!guard.fingerprint.startsWith(`[{"type":"${row.type.name}"`)) return undefined
  const $row = doc.resolve(from)
  const [table, end] = [$row.before(), $row.end()]
  return {
    ...suggestion,
    edits: [{ index: edit.index, kind: 'blocks', from: end, to: end, nodes: [row.type.create(edit.attrs)] }],
    guard: withGuardFingerprint(doc, { from: table, to: table + 1, mode: 'node' }),
  }
}

/**
 * Maps a suggestion through a document change. Undefined when the change has touched its target. What is inserted at its
 * place comes before it, unless `staysAbove`.
 */
export function remapSuggestion(
  suggestion: AskAiSuggestion,
  mapping: Mappable,
  doc: Node,
  staysAbove: boolean,
): AskAiSuggestion | undefined {
  const pointBias = tracksPlaceOnly(suggestion.guard) && !staysAbove ? 1 : -1
  function remap<T extends Range>(range: T): T {
    const isPoint = isEmptyRange(range)
    const from = mapping.map(range.from, isPoint ? pointBias : 1)
    return { ...range, from, to: isPoint ? from : mapping.map(range.to, -1) }
  }
  const guard = remap(suggestion.guard)
  // The next row or section takes a deleted one's position, and may well have the same fingerprint
  const isDeleted = isEmptyRange(guard) && !isEmptyRange(suggestion.guard)
  if (isDeleted || !guardHolds(doc, guard)) return belowFilledRow(suggestion, guard.from, doc)

  // Text that was replaced by the same text keeps the guard, but positions inside it no longer map
  const { from, to, mode } = suggestion.guard
  const shift = guard.from - from
  const edits = suggestion.edits.map((edit) =>
    mode === 'content' && edit.from >= from && edit.to <= to
      ? { ...edit, from: edit.from + shift, to: edit.to + shift }
      : remap(edit),
  )
  return { ...suggestion, guard, edits }
}
