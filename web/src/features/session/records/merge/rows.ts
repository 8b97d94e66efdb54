// Merges copied rows into one of the note's tables or lists. What the note has, it keeps.
import type { JSONContent } from '@tiptap/core'
import { cellText } from '@/features/note/blocks'
import { describe, entryOf, isBlankRow, type Entry } from './entry'
import { childrenOf } from './nodes'

/** Two relatives' illnesses and two days' readings are different entries. */
const distinction = ({ details }: Entry) =>
  details.filter((detail) => /^(relation|value|date):/.test(detail)).join()

const isSameThing = (own: Entry, copied: Entry) =>
  ((own.id && own.id === copied.id) || own.subject === copied.subject) &&
  (own.details.length === 0 || copied.details.length === 0 || distinction(own) === distinction(copied))

const saysAllOf = (one: Entry, other: Entry) =>
  one.isDenied === other.isDenied &&
  [one.name, one.subject].includes(other.name) &&
  other.details.every((detail) => one.details.includes(detail))

/** Complaints, diagnoses and the like are never filled: last month's knee was the left one. */
const OF_ONE_VISIT = /^(symptoms|diagnosis|(examinationFindings|labInvestigation|procedure)Table)$/

export interface RowChanges {
  /** The rows that the note has got. */
  additions: JSONContent[]
  /** How many it had already. */
  skipped: number
  /** Those that it has with other details, as text. */
  differing: string[]
}

/** The note counts as it was before the copy: `copied` collects the rows that it has got since. */
export function mergeCopiedRows(target: JSONContent, incoming: JSONContent, copied: Set<JSONContent>) {
  const kind = cellText(target.attrs?.categoryKey ?? target.type)
  const own = childrenOf(target)
  const noted = own.filter((row) => !copied.has(row)).map(entryOf)
  const added = own.filter((row) => copied.has(row)).map(entryOf)
  const changes: RowChanges = { additions: [], skipped: 0, differing: [] }
  // An empty row at the end is only there to be typed into
  const rows = own.slice(0, own.findLastIndex((row) => !isBlankRow(row)) + 1)

  for (const entry of childrenOf(incoming).map(entryOf)) {
    const same = noted.filter((one) => isSameThing(one, entry))
    const isKnown =
      same.some((one) => saysAllOf(one, entry)) ||
      added.some((one) => saysAllOf(one, entry) && saysAllOf(entry, one))
    // Only an entry that is nothing but a name takes over the copied one, whole
    const canFill =
      !OF_ONE_VISIT.test(kind) && same.every((one) => one.details.length === 0 && saysAllOf(entry, one))
    // An allergy that differs is added, never left out
    const isAllergy = kind.endsWith('allergy') && !entry.isDenied
    // Else a copied entry that the note has already is left out, and named if it differs
    if (isKnown || !(same.length === 0 || canFill || isAllergy)) {
      changes.skipped++
      if (!isKnown) changes.differing.push(describe(entry.row))
      continue
    }
    const blank = rows.findIndex((row) => canFill && row === same[0]?.row)
    if (blank < 0) rows.push(entry.row)
    else rows[blank] = entry.row
    changes.additions.push(entry.row)
    added.push(entry)
    copied.add(entry.row)
  }
  return { rows, ...changes }
}
