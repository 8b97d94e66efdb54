// Merges whole sections into a note, without repeating what it already says.
import type { JSONContent } from '@tiptap/core'
import {
  cellText,
  configByTableName,
  listOrEmpty,
  newCustomColumnKey,
  recordOrEmpty,
  scopeOf,
  visibleColumnsOf,
} from '@/features/note/blocks'
import { blocksToMarkdown } from '@/features/note/sections'
import { childrenOf, isRowContainer, normalised, textOf } from './nodes'
import { describe, isBlankRow, withDetails } from './entry'
import { mergeCopiedRows, type RowChanges } from './rows'

/** Sections of these kinds are the same section only if they have the same name. */
const GENERIC_KINDS: unknown[] = ['LIST', 'TABLE', 'KEY_VALUE', 'NARRATIVE']
/** The last visit's date must not stand beside today's, but a record's several follow-ups are copied together. */
const SINGLE_KINDS: unknown[] = ['FOLLOW_UP', 'IP_ADMISSION']
const GROUPS = 'lineItemGroups'

export interface SectionMergeResult {
  /** The note's new top-level nodes. */
  content: JSONContent[]
  /** Rows and sections that were there already. */
  skipped: number
  /** Rows that were there already, with another dose, status or other detail, as text. They keep theirs. */
  differing: string[]
  /** The rows of this copy that the note's own tables and lists have got. */
  copied: Set<JSONContent>
  /** What is new: appended sections whole, merged ones with their new rows and blocks only. */
  applied: JSONContent[]
}

const withChildren = (node: JSONContent, content: JSONContent[]): JSONContent => ({ ...node, content })

/** Markdown, because a follow-up or a table keeps its values in attributes and has no text. */
const comparableText = (blocks: JSONContent[]) => normalised(blocksToMarkdown(blocks))

/** Empty for a container that has only such rows. */
function withoutRows(block: JSONContent, isDropped: (row: JSONContent) => boolean): JSONContent[] {
  if (block.type !== GROUPS && block.type !== 'table' && !isRowContainer(block)) return [block]
  const rows =
    block.type === GROUPS
      ? childrenOf(block).flatMap((list) => withoutRows(list, isDropped))
      : childrenOf(block).filter((row) => !isDropped(row))
  return rows.length > 0 ? [withChildren(block, rows)] : []
}

const allergiesIn = (blocks: JSONContent[]): JSONContent[] =>
  blocks.flatMap((block) =>
    cellText(block.attrs?.categoryKey).endsWith('allergy')
      ? childrenOf(block)
      : allergiesIn(childrenOf(block)),
  )

const deniesAllergies = (row: JSONContent) =>
  /^(nkd?a$|(no|nil) (known )?((drug|medication) )?allerg)/.test(normalised(textOf(row.content?.[0])))

/** In the session context, the title of a copied section ends with the day of its visit. */
const dayInTitle = (section: JSONContent) =>
  /\((\d\d )?[A-Z][a-z]{2,3} \d{2,4}\)$/.exec(cellText(section.attrs?.displayName).trim())?.[0]

const isSameSection = (section: JSONContent, incoming: JSONContent) =>
  section.type === 'sectionBlock' &&
  section.attrs?.kind === incoming.attrs?.kind &&
  dayInTitle(section) === dayInTitle(incoming) &&
  takesCategoriesOf(section, incoming) &&
  (!GENERIC_KINDS.includes(section.attrs?.kind) ||
    normalised(section.attrs?.displayName) === normalised(incoming.attrs?.displayName))

const groupsOf = (section: JSONContent) => childrenOf(section).find(({ type }) => type === GROUPS)

/** Past illnesses don't belong in an allergies section, though both are of the same kind. */
function takesCategoriesOf(section: JSONContent, incoming: JSONContent): boolean {
  const scope = scopeOf(cellText(groupsOf(section)?.attrs?.scope))
  const lists = childrenOf(groupsOf(incoming))
  return !scope || lists.every(({ attrs }) => scope.categories.includes(cellText(attrs?.categoryKey)))
}

/** Gives the incoming table's own columns the target's keys of the same headings: a renamed column keeps its key. */
function withColumnKeysOf(target: JSONContent, incoming: JSONContent): JSONContent {
  const own = listOrEmpty(target.attrs?.columns).map(recordOrEmpty)
  const columns = listOrEmpty(incoming.attrs?.columns).map(recordOrEmpty)
  const headings = columns.map(({ label }) => normalised(label))
  if (columns.length === 0 || new Set(headings).size < headings.length) return incoming
  const aligned = columns.map((column, index) => {
    const same = own.find(({ label }) => normalised(label) === headings[index])
    const isTaken = own.some(({ key }) => key === column.key)
    return { ...column, key: same?.key ?? (isTaken ? newCustomColumnKey() : column.key) }
  })
  const keyFor = (key: string) => cellText(aligned[columns.findIndex((one) => one.key === key)]?.key ?? key)
  const rows = childrenOf(incoming).map((row) => {
    const fields = Object.entries(recordOrEmpty(row.attrs?.customFields))
    const customFields = Object.fromEntries(fields.map(([key, value]) => [keyFor(key), value]))
    return { ...row, attrs: { ...row.attrs, customFields } }
  })
  return { ...incoming, attrs: { ...incoming.attrs, columns: aligned }, content: rows }
}

/** The target gets the incoming columns that it lacks, and shows those whose values could be seen where they come from. */
function mergedAttributes(target: JSONContent, incoming: JSONContent, rows: JSONContent[]) {
  const attrs = { ...target.attrs }
  const keyOf = (column: unknown) => recordOrEmpty(column).key
  if (Array.isArray(incoming.attrs?.columns)) {
    const own = listOrEmpty(attrs.columns)
    const lacking = listOrEmpty(incoming.attrs.columns).filter(
      (column) => !own.map(keyOf).includes(keyOf(column)),
    )
    attrs.columns = [...own, ...lacking]
  }
  if (Array.isArray(attrs.hiddenColumns)) {
    const config = configByTableName(target.type)
    const nowFilled = (config ? visibleColumnsOf(config, incoming.attrs) : []).filter(({ key }) =>
      rows.some((row) => normalised(row.attrs?.[key])),
    )
    attrs.hiddenColumns = listOrEmpty(attrs.hiddenColumns).filter(
      (key) => !nowFilled.some((one) => one.key === key),
    )
  }
  return attrs
}

interface ContainerMerge extends RowChanges {
  /** The target itself if nothing changed. */
  container: JSONContent
}

function mergeContainer(
  target: JSONContent,
  incoming: JSONContent,
  copied: Set<JSONContent>,
): ContainerMerge {
  if (target.type === GROUPS) return mergeGroups(target, incoming, copied)
  const { rows, ...changes } = mergeCopiedRows(target, incoming, copied)
  if (changes.additions.length === 0) return { container: target, ...changes }
  return {
    container: { ...target, attrs: mergedAttributes(target, incoming, rows), content: rows },
    ...changes,
  }
}

/** The medical history: one list for each category. */
function mergeGroups(target: JSONContent, incoming: JSONContent, copied: Set<JSONContent>): ContainerMerge {
  const merge: ContainerMerge = { container: target, additions: [], skipped: 0, differing: [] }
  for (const list of childrenOf(incoming)) {
    const lists = childrenOf(merge.container)
    const index = lists.findIndex(({ attrs }) => attrs?.categoryKey === list.attrs?.categoryKey)
    const own = lists[index] ?? withChildren(list, [])
    const { container, additions, skipped, differing } = mergeContainer(own, list, copied)
    merge.skipped += skipped
    merge.differing.push(...differing)
    if (additions.length > 0) merge.additions.push(withChildren(list, additions))
    if (container !== own)
      merge.container = withChildren(target, index < 0 ? [...lists, container] : lists.with(index, container))
  }
  return merge
}

function mergeInto(result: SectionMergeResult, target: JSONContent, incoming: JSONContent): void {
  const [given, ...trailing] = childrenOf(incoming) as [JSONContent, ...JSONContent[]]
  const blocks = childrenOf(target)
  const merges = blocks
    .filter(({ type }) => type === given.type)
    .map((own) => {
      const first = withColumnKeysOf(own, given)
      return { own, first, ...mergeContainer(own, first, result.copied) }
    })
  // With several lists, the new rows go to the last, unless an earlier one already has them all.
  const { own, first, container, additions, skipped, differing } =
    merges.find((one) => one.container === one.own) ?? merges.at(-1)!

  const known = new Set(['', ...blocks.map((block) => comparableText([block]))])
  const rest = trailing.filter((block) => !known.has(comparableText([block])))
  result.skipped += skipped
  result.differing.push(...differing)
  if (additions.length + rest.length === 0) return
  const content = [...blocks.map((block) => (block === own ? container : block)), ...rest]
  result.content[result.content.indexOf(target)] = withChildren(target, content)
  const applied = additions.length > 0 ? [withChildren(first, additions), ...rest] : rest
  result.applied.push(withChildren(incoming, applied))
}

export function mergeSectionBlocks(existing: JSONContent[], sections: JSONContent[]): SectionMergeResult {
  const result: SectionMergeResult = {
    content: [...existing],
    skipped: 0,
    differing: [],
    copied: new Set(),
    applied: [],
  }
  const hasAllergies = allergiesIn(existing).some((row) => !isBlankRow(row) && !deniesAllergies(row))
  for (const given of sections) {
    // "No known allergy" is untrue beside the note's amoxicillin
    const denials = hasAllergies ? allergiesIn([given]).filter(deniesAllergies) : []
    result.skipped += denials.length
    result.differing.push(...denials.map(describe))
    const blocks = childrenOf(given).flatMap((block) =>
      withoutRows(block, (row) => isBlankRow(row) || denials.includes(row)),
    )
    const text = comparableText(blocks)
    if (!text) continue
    const [first] = blocks as [JSONContent]
    const incoming = withChildren(given, blocks)
    const isOfScope = (node: JSONContent) => groupsOf(node)?.attrs?.scope === groupsOf(incoming)?.attrs?.scope
    const hasItsName = ({ attrs }: JSONContent) =>
      normalised(attrs?.displayName) === normalised(incoming.attrs?.displayName)
    const fit = (node: JSONContent) => 2 * Number(isOfScope(node)) + Number(hasItsName(node))
    // The note counts as it was before the copy: what a record has in two sections stays in two
    const same = result.content
      .slice(0, existing.length)
      .filter((node) => isSameSection(node, incoming))
      .toSorted((a, b) => fit(b) - fit(a))
    const canMerge = isRowContainer(first) || first.type === GROUPS
    const target =
      canMerge && same.find((section) => childrenOf(section).some(({ type }) => type === first.type))
    const texts = same.map((section) => comparableText(childrenOf(section)))

    if (target) mergeInto(result, target, incoming)
    else if (texts.includes(text)) result.skipped++
    else if (SINGLE_KINDS.includes(incoming.attrs?.kind) && texts.some(Boolean)) {
      result.skipped++
      result.differing.push(withDetails(cellText(incoming.attrs?.displayName), childrenOf(first).map(textOf)))
    } else {
      const attrs = { ...incoming.attrs, sectionKey: crypto.randomUUID(), order: result.content.length }
      result.content.push({ ...incoming, attrs })
      result.applied.push({ ...incoming, attrs })
    }
  }
  return result
}
