import { Fragment, Slice } from '@tiptap/pm/model'
import { ReplaceStep, type Transform } from '@tiptap/pm/transform'
import { invalidPatch } from './note-tool-error'
import type { NoteEdit, Range } from './types'

export const isEmptyRange = ({ from, to }: Range) => from === to

/** Also true for an empty range strictly inside the other one. */
export const rangesOverlap = (a: Range, b: Range) => a.from < b.to && b.from < a.to

/** Throws when two edits touch the same part of the note. Insertions may share a point, or sit at a range's ends. */
export function validatePatchOps(edits: readonly NoteEdit[]): void {
  const ranges = edits.filter((edit) => !isEmptyRange(edit))
  const insertions = edits.filter(isEmptyRange)
  const data = { reason: 'overlapping ops' }
  for (const [at, range] of ranges.entries()) {
    const other = ranges.slice(at + 1).find((later) => rangesOverlap(range, later))
    if (other) {
      const lower = Math.min(range.index, other.index)
      const text = `it changes the same part of the note as op ${lower}. Merge them into one op.`
      throw invalidPatch(Math.max(range.index, other.index), text, data)
    }
    const inside = insertions.find((insertion) => rangesOverlap(range, insertion))
    if (inside) throw invalidPatch(inside.index, `it lands inside text changed by op ${range.index}.`, data)
  }
}

/**
 * Applies edits whose positions all refer to the transaction's starting document. Going from the end backwards keeps
 * those positions valid. Throws when the schema does not allow an edit; the transaction is then half built.
 */
export function applyNoteEdits(tr: Transform, edits: readonly NoteEdit[]): void {
  const backwards = edits.toSorted(
    (a, b) => b.from - a.from || Number(isEmptyRange(a)) - Number(isEmptyRange(b)) || b.index - a.index,
  )
  for (const edit of backwards) {
    if (edit.kind === 'attrs') setAllAttributes(tr, edit)
    else replaceRange(tr, edit, edit.kind === 'text' ? textNodes(tr, edit) : Fragment.from(edit.nodes))
  }
}

/** Attribute steps leave all positions alone, so other suggestions on the node keep their place. */
function setAllAttributes(tr: Transform, { from, attrs }: Extract<NoteEdit, { kind: 'attrs' }>): void {
  const node = tr.doc.nodeAt(from)
  if (!node) throw new RangeError(`No node at position ${from}`)
  for (const [name, value] of Object.entries(node.type.create(attrs).attrs))
    if (value !== node.attrs[name]) tr.setNodeAttribute(from, name, value)
}

/** The text takes the marks of what it replaces. */
function textNodes({ doc }: Transform, { from, to, text }: Extract<NoteEdit, { kind: 'text' }>): Fragment {
  const $from = doc.resolve(from)
  const marks = from === to ? $from.marks() : $from.marksAcross(doc.resolve(to))
  return Fragment.from(text ? doc.type.schema.text(text, marks) : null)
}

function replaceRange(tr: Transform, { from, to }: Range, content: Fragment): void {
  // Not `replaceWith`, which silently drops what does not fit
  if (content.size) tr.step(new ReplaceStep(from, to, new Slice(content, 0, 0)))
  else tr.delete(from, to)
}
