// The first stage of an edit: a JSON Patch on the note as the agent read it becomes operations on sections and rows.

import { isRecord } from '@common/is-record.ts'
import { parseJsonPointer } from '@/features/note'
import { cellText } from '@/features/note/blocks'
import type { SectionKind, SectionPayload } from '@/features/note/sections'
import { NoteToolError } from '../../suggestions'
import { SECTION_KINDS, TABLE_SECTION_KINDS, type AgentSection } from '../model/agent-sections'
import { sectionByKey } from '../model/segments'
import { MAX_OPS, PATCH_OPS } from '../schemas'
import { parseIndexToken, refuse, requireOpText, type Cells, type CompiledNoteOp, type PatchOp } from './ops'
import { applyPayloadPatch, readPointer, replaceOnce } from './payload-patch'

/** What the earlier operations of a request have left for the later ones. */
interface Working {
  /**
   * Earlier operations do not change these, so a test gets the value that the agent read, even
   * after a replace in the same request.
   */
  sections: readonly AgentSection[]
  /** Section keys. An index in a path refers to this order. */
  order: string[]
  /**
   * By section key, the body with the patches so far. The next patch of that section starts from
   * it; starting from the body as read would lose the earlier changes, because each result
   * replaces the whole body.
   */
  payloads: Map<string, SectionPayload>
  /** By section and list, the first entry that a removal or an insertion has moved. */
  movedFrom: Map<string, number>
}

const READ_ONLY_SECTION_FIELDS = ['key', 'kind', 'columns']

/** One result for each operation, in order. */
export function compilePatchOps(ops: unknown, sections: readonly AgentSection[]): CompiledNoteOp[] {
  if (!Array.isArray(ops) || !ops.length)
    throw new NoteToolError('invalid_patch', 'ops must be a non-empty array', { reason: 'no ops' })
  if (ops.length > MAX_OPS)
    throw new NoteToolError('invalid_patch', `At most ${MAX_OPS} ops per call`, { reason: 'too many ops' })
  const order = sections.map(({ key }) => key)
  const working = { sections, order, payloads: new Map(), movedFrom: new Map() }
  // The operations must be compiled in sequence, as each can change `working` for the next. The
  // result at index i belongs to operation i, which the version check relies on to match tests
  // with sections.
  return ops.map((op, index) => compileOp(working, checkedOp(op, index)))
}

/**
 * Only `op` and `path` are checked here. The other fields are copied as given, so code that uses
 * `value`, `from` or `anchor` has to check their types itself.
 */
function checkedOp(given: unknown, index: number): PatchOp {
  if (!isRecord(given)) refuse({ index }, 'each op must be an object')
  const op = PATCH_OPS.find((name) => name === given.op)
  if (!op) refuse({ index }, `unknown op ${JSON.stringify(given.op)}; use ${PATCH_OPS.join(', ')}`)
  const { path } = given
  if (typeof path !== 'string' || !path.startsWith('/'))
    refuse(
      { index },
      'every op needs a path into the read_note document, e.g. /sections/0/payload/rows/0/dosage',
    )
  return { ...given, op, path, index }
}

/**
 * A path that ends at the index, such as /sections/2, concerns the list of sections; a longer one
 * concerns the inside of one section.
 */
function compileOp(working: Working, op: PatchOp): CompiledNoteOp {
  const [root, place, field, ...rest] = parseJsonPointer(op.path)
  if (root === 'version' && place === undefined) {
    if (op.op === 'test' && typeof op.value === 'string') return { op: 'test_version' }
    refuse(op, 'version can only be checked with a test op carrying the version string')
  }
  if (root === 'markdown')
    refuse(
      op,
      'there is no /markdown: a note with no sections holds its text at /sections/0/payload/markdown',
    )
  if (root !== 'sections' || place === undefined)
    refuse(op, `path must start with /sections/<i>, got ${op.path}`)
  if (field === undefined) return compileSectionOp(working, op, place)

  const at = parseIndexToken(op, place, 'the section index')
  // The index is resolved in the current order, but the section is searched among those that were
  // read. After c moves to the front of a, b, c, index 0 means c. A section added by this request
  // has a place in the order but is not found here, so its fields cannot be patched.
  const section = sectionByKey(working.sections, working.order[at])
  if (!section) refuse(op, `there is no section ${at}; read_note lists ${working.order.length} sections`)
  return compileFieldOp(working, op, section, field, rest)
}

const isText = (value: unknown): value is string => typeof value === 'string'

const testOf = ({ path, value }: PatchOp, current: unknown): CompiledNoteOp => ({
  op: 'test',
  path,
  current,
  value,
})

/** An operation on /sections/i or /sections/-. */
function compileSectionOp({ sections, order }: Working, op: PatchOp, place: string): CompiledNoteOp {
  const at = place === '-' ? order.length : parseIndexToken(op, place, 'the section index')
  // An index equal to the length is allowed, since it inserts at the end just as "-" does.
  if (at > order.length) refuse(op, `section index ${at} is past the end`)

  /** Returns the key that follows it. */
  function insert(key: string): string | undefined {
    // A move has already taken its section out, so the index can be one past the end. Moving a to
    // index 3 in a, b, c leaves b, c, and the index becomes 2.
    const index = Math.min(at, order.length)
    order.splice(index, 0, key)
    // Undefined when the section is now the last one.
    return order[index + 1]
  }

  if (op.op === 'add') {
    const section = newSectionOf(op, order)
    return { op: 'add_section', section, before: insert(section.key) }
  }
  if (op.op === 'copy') {
    const key = crypto.randomUUID()
    // The source must be resolved before `insert` runs, because the insertion shifts the indexes
    // behind it. The properties are evaluated in the order written here.
    return { op: 'copy_section', section: sourceKeyOf(op, order), key, before: insert(key) }
  }
  if (op.op === 'move') {
    const section = sourceKeyOf(op, order)
    // The section is removed before it is inserted, so the target index counts without it, as in
    // JSON Patch. Moving a to index 1 in a, b, c gives b, a, c, with c as the key that follows.
    order.splice(order.indexOf(section), 1)
    return { op: 'move_section', section, before: insert(section) }
  }
  if (op.op === 'append') {
    if (place !== '-') refuse(op, 'append takes /sections/- and adds new sections from markdown at the end')
    // The order is not extended, so later indexes do not count the sections that come from this
    // text.
    return { op: 'append', text: requireOpText(op) }
  }
  if (op.op === 'test') return testOf(op, sectionByKey(sections, order[at]))
  if (op.op === 'remove') refuse(op, 'use remove_section to delete a whole section')
  return refuse(op, 'replace display_name or payload of a section, not the whole section')
}

function newSectionOf(op: PatchOp, order: readonly string[]) {
  if (!isRecord(op.value)) refuse(op, 'a new section must be an object with display_name, kind and payload')
  const { key, display_name, payload } = op.value
  const kind = op.value.kind as SectionKind
  if (typeof display_name !== 'string') refuse(op, 'a new section needs a display_name string')
  if (!SECTION_KINDS.includes(kind))
    refuse(op, `a new section needs a kind from: ${SECTION_KINDS.join(', ')}`)
  if (!isRecord(payload)) refuse(op, 'a new section needs a payload object')
  // A key already in use is replaced by a new one. Two equal keys would make a later lookup by key
  // find the wrong section.
  const isKeyFree = typeof key === 'string' && key !== '' && !order.includes(key)
  return { key: isKeyFree ? key : crypto.randomUUID(), display_name, kind, payload }
}

function sourceKeyOf(op: PatchOp, order: readonly string[]): string {
  const [root, place, ...rest] = parseJsonPointer(typeof op.from === 'string' ? op.from : undefined)
  if (root !== 'sections' || place === undefined || rest.length)
    refuse(op, `${op.op} needs from: /sections/<j>`)
  const at = parseIndexToken(op, place, 'the from index')
  // An index past the end gives undefined and is refused. `refuse` does not return, so it can
  // stand in for a value.
  return order[at] ?? refuse(op, `there is no section ${at} to ${op.op}`)
}

/** An operation inside a section that the agent has read. */
function compileFieldOp(
  working: Working,
  op: PatchOp,
  read: AgentSection,
  field: string,
  rest: string[],
): CompiledNoteOp {
  const section = read.key
  if (field === 'version') {
    if (op.op !== 'test') refuse(op, 'version can only be checked with a test op')
    if (typeof op.value !== 'string') refuse(op, 'a version test needs the version string from read_note')
    return { op: 'test_version', section }
  }
  // Tests come before the read-only check, so `key`, `kind` and `columns` can be tested although
  // they cannot be changed.
  if (op.op === 'test') return testOf(op, readPointer(read, [field, ...rest]))
  if (READ_ONLY_SECTION_FIELDS.includes(field)) refuse(op, `${field} is read-only`)
  if (field === 'display_name') {
    if (rest.length || (op.op !== 'replace' && op.op !== 'str_replace'))
      refuse(op, 'display_name can be replaced or edited with str_replace')
    const title = op.op === 'replace' ? cellText(op.value) : replaceOnce(read.display_name, op)
    return { op: 'set_title', section, title }
  }
  if (field !== 'payload') refuse(op, `unknown section field "${field}"`)

  // A medical history reads as rows, but is not a table in the editor
  const hasRows = TABLE_SECTION_KINDS.has(read.kind) && read.kind !== 'PATIENT_MEDICAL_HISTORY'
  // Only paths under `rows` become row and cell operations. Other payload paths of a table section
  // are handled like those of any other section.
  if (hasRows && rest[0] === 'rows') return compileRowOp(op, read, rest)
  return compilePayloadOp(working, op, read, rest)
}

function compilePayloadOp(
  working: Working,
  op: PatchOp,
  read: AgentSection,
  tokens: string[],
): CompiledNoteOp {
  const { payloads } = working
  const section = read.key
  // The body left by earlier patches of this request comes first, and the one that was read is the
  // fallback.
  const current = payloads.get(section) ?? read.payload
  if (op.op === 'str_replace') {
    const text = readPointer(current, tokens)
    const { old, new: words } = op
    // Quoted words have no markdown syntax, but may run across a bold one. The planner searches the text itself.
    if (tokens[0] === 'markdown' && isText(text) && isText(old) && isText(words) && !text.includes(old))
      return { op: 'str_replace', section, old, new: words }
    // The resulting text is needed only for a pair's label, which goes through this function again
    // as a replace. In other cases the words themselves are passed on.
    const value = replaceOnce(text, op)
    // The planner searches the section's text, which does not include a pair's label
    if (read.kind === 'KEY_VALUE' && tokens.at(-1) === 'key')
      return compilePayloadOp(working, { ...op, op: 'replace', value }, read, tokens)
    return { op: 'str_replace', section, old: op.old as string, new: op.new as string }
  }
  if (op.op === 'insert_after') {
    if (typeof op.anchor !== 'string' || !op.anchor)
      refuse(op, 'insert_after needs anchor, the exact words to insert after')
    return { op: 'insert_after', section, anchor: op.anchor, text: requireOpText(op) }
  }
  if (op.op === 'append')
    refuse(op, 'append takes /sections/- for new sections; inside a section use insert_after')
  if (op.op === 'move' || op.op === 'copy') refuse(op, `${op.op} is only allowed on whole sections`)
  // This must run before the patch, so that a refused operation leaves the stored payload as it
  // was.
  refuseMovedEntry(working, op, section, tokens)
  const payload = applyPayloadPatch(current, tokens, op)
  payloads.set(section, payload)
  return { op: 'replace_body', section, payload }
}

/** Whether the agent allows for its own removals and insertions is unknown, and the wrong entry would change. */
function refuseMovedEntry({ movedFrom }: Working, op: PatchOp, section: string, tokens: string[]): void {
  const [name, entry, field] = tokens
  // NaN for the list itself and for "-". Every comparison with NaN is false, so such a path is
  // neither refused nor recorded.
  const at = entry === undefined ? NaN : Number(entry)
  const list = `${section}/${name}`
  // Infinity means that nothing has moved yet, so every index lies before it.
  const first = movedFrom.get(list) ?? Infinity
  const isInsertion = op.op === 'add' && field === undefined
  // After entry 2 is removed, 2 and everything behind it are refused, while 1 can still be
  // changed. A whole new entry may still be inserted anywhere, as it overwrites none.
  if (at >= first && !isInsertion)
    refuse(op, 'an earlier op has moved this entry. Change the entries of a list from the last to the first')
  // Only a removal or an insertion of a whole entry shifts the others. The mark only ever goes
  // down: removing entry 1 after entry 2 lowers it from 2 to 1.
  if (field === undefined && op.op !== 'replace' && at < first) movedFrom.set(list, at)
}

/**
 * The row index is passed on as the agent gave it. Unlike a section index, it is not adjusted at
 * this stage for rows that earlier operations added or removed.
 */
function compileRowOp(
  op: PatchOp,
  { key: section, payload }: AgentSection,
  tokens: string[],
): CompiledNoteOp {
  const [, place, column, ...deeper] = tokens
  if (place === undefined) refuse(op, 'edit rows one at a time: /payload/rows/<j> or /payload/rows/-')
  if (deeper.length) refuse(op, `cells hold text; ${op.path} goes too deep`)
  // Parsed only when needed, because "-" is a valid place for adding a row but is not an index.
  const rowIndex = () => parseIndexToken(op, place, 'the row index')

  if (column === undefined) {
    if (op.op === 'add')
      return { op: 'add_row', section, cells: rowCellsOf(op), at: place === '-' ? undefined : rowIndex() }
    if (op.op === 'replace') return { op: 'replace_row', section, row: rowIndex(), cells: rowCellsOf(op) }
    if (op.op === 'remove') return { op: 'remove_row', section, row: rowIndex() }
    refuse(op, `${op.op} is not allowed on a whole row`)
  }
  const cell = { op: 'set_cell', section, row: rowIndex(), column } as const
  // Removing a cell empties it, since the column belongs to the whole table.
  if (op.op === 'remove') return { ...cell, value: '' }
  if (op.op === 'add' || op.op === 'replace') return { ...cell, value: cellText(op.value) }
  if (op.op === 'str_replace')
    return { ...cell, value: replaceOnce(cellText(readPointer(payload, tokens)), op) }
  return refuse(op, `${op.op} is not allowed on a cell`)
}

function rowCellsOf(op: PatchOp): Cells {
  if (!isRecord(op.value)) refuse(op, 'a row is an object of column key to value')
  // Checks only that the values are text, which the cast below depends on. Whether the keys are
  // columns of the table is not checked here.
  for (const [key, text] of Object.entries(op.value))
    if (typeof text !== 'string') refuse(op, `cells.${key} must be a string`)
  return op.value as Cells
}
