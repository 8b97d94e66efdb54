/*
 * Works out the completions for a line-item field, which is an entry's name, a detail's label or a
 * detail's value. `splitMultiValue` cuts the text down to the part being completed,
 * `optionsOfField` picks the source for the field and ranks what matches, and the preselection and
 * ghost text then read the same tail. All of them have to share that split, or the preview would
 * not line up with the typed text. Nothing here changes the document.
 */
import {
  detailOf,
  findSubLabel,
  mergeSubLabels,
  normaliseLineItemCoding,
  type SubLabel,
} from '@/features/note/blocks'
import type { SearchResult } from '@/features/note/catalogue'
import { completionIndex, nameCompletionIndex } from '../shared/list-keys'
import type { LineItemFieldContext } from './fields'

interface Match {
  label: string
  /** Only for a name from the catalogue. */
  id?: string
  code?: SearchResult['code']
}

/**
 * Either a known label or, as `text`, what was typed. The key `text` is what tells the two apart,
 * so `Match` must not gain a property of that name.
 */
export type LineItemOption = Match | { text: string }

/**
 * Labels stored with the entry's coding are merged with those of its category, so two entries in
 * one category can know different labels.
 */
const effectiveSubLabels = ({ itemNode, category }: Pick<LineItemFieldContext, 'itemNode' | 'category'>) =>
  mergeSubLabels(normaliseLineItemCoding(itemNode.attrs).subLabelOptions, category.subLabels)

/** Enter leads from a name to its details, but what is typed there without a value is often the next entry. */
export function isNextEntry({
  attrNode,
  ...entry
}: Pick<LineItemFieldContext, 'attrNode' | 'itemNode' | 'category'>): boolean {
  // The non-null assertions rest on the schema, which gives an attribute exactly one key and one
  // value.
  const text = attrNode.firstChild!.textContent.trim()
  return !!text && !attrNode.lastChild!.content.size && !findSubLabel(text, effectiveSubLabels(entry))
}

/** A detail that was typed without its label, such as "3 days". */
export const isUnlabeledDetail = (context: LineItemFieldContext) =>
  context.field === 'key' &&
  isNextEntry(context) &&
  !!detailOf(context.fieldNode.textContent, context.category.subLabels)

const subLabelOf = (context: LineItemFieldContext) =>
  findSubLabel(context.attrNode.firstChild!.textContent, effectiveSubLabels(context))

/** Labels that start with the query, then those with a word that does, then those that contain it. */
function rankLabels(query: string, labels: readonly string[]): Match[] {
  const wanted = query.trim().toLowerCase()
  // The index of the first test that holds is the rank. For "da", "daily" gets 0, "every day" gets
  // 1 and "sundays" gets 2; a label without it gets -1 and is dropped.
  const rankOf = (text: string) =>
    [
      text.startsWith(wanted),
      text.split(' ').some((word) => word.startsWith(wanted)),
      text.includes(wanted),
    ].indexOf(true)
  // Duplicates go first. The sort is stable, so labels of equal rank keep the order they came in.
  return [...new Set(labels)]
    .map((label) => ({ label, rank: rankOf(label.toLowerCase()) }))
    .filter(({ label, rank }) => label && rank >= 0)
    .sort((a, b) => a.rank - b.rank)
    .map(({ label }) => ({ label }))
}

function withTypedOption(matches: Match[], typed: string): LineItemOption[] {
  const text = typed.trim()
  return matches.some(({ label }) => label.toLowerCase() === text.toLowerCase())
    ? matches
    : [...matches, { text }]
}

/** The tail is the part being completed: the whole text, or the last value of a comma-separated list. */
export function splitMultiValue(context: LineItemFieldContext): { head: string; tail: string } {
  const text = context.fieldNode.textContent
  // With "Morning, ev" the comma is at 7, which gives the head "Morning, " and the tail "ev".
  // Without a comma the index is -1, so the tail starts at 0 and is the whole text.
  const comma = context.field === 'value' && subLabelOf(context)?.multi ? text.lastIndexOf(',') : -1
  return {
    head: comma < 0 ? '' : `${text.slice(0, comma).trimEnd()}, `,
    tail: text.slice(comma + 1).trimStart(),
  }
}

function valueOptions({ values, units }: SubLabel, tail: string): LineItemOption[] {
  if (!units?.length) return values.length ? withTypedOption(rankLabels(tail, values), tail) : []
  // With "3d" the count is "3" and the rest "d", so the query becomes "3 d" and matches a phrase
  // such as "3 days". Text that does not start with a digit gets no options.
  const [, count, rest = ''] = /^(\d+)\s*(.*)$/.exec(tail) ?? []
  if (!count) return []
  const phrases = units.map(({ singular, plural }) => `${count} ${Number(count) === 1 ? singular : plural}`)
  const matches = rankLabels(`${count} ${rest}`, phrases)
  // Unlike plain values, typed text that fits no unit is not offered either.
  return matches.length ? withTypedOption(matches, tail) : []
}

export function optionsOfField(
  context: LineItemFieldContext,
  results: SearchResult[] = [],
): LineItemOption[] {
  const { field, category, itemNode, attrNode } = context
  const { tail } = splitMultiValue(context)
  if (category.free || !tail.trim()) return []
  if (field === 'name') {
    // Results with the same name collapse into one option, which carries the id and code of the
    // last of them.
    const byName = new Map(results.map(({ id, name, code }) => [name, { label: name, id, code }]))
    return category.search ? withTypedOption([...byName.values()], tail) : []
  }
  if (field === 'value') {
    const subLabel = subLabelOf(context)
    return subLabel ? valueOptions(subLabel, tail) : []
  }
  // The first child is the name. The detail being edited is left out too, or its own label would
  // count as used and vanish from the list.
  const others = itemNode.children.slice(1).filter((other) => other !== attrNode)
  const used = others.map((other) => other.firstChild!.textContent.trim().toLowerCase())
  const labels = effectiveSubLabels(context).map(({ label }) => label)
  return withTypedOption(
    rankLabels(
      tail,
      labels.filter((label) => !used.includes(label.toLowerCase())),
    ),
    tail,
  )
}

export const preselectedOption = (context: LineItemFieldContext, options: readonly LineItemOption[]) =>
  (context.field === 'name' ? nameCompletionIndex : completionIndex)(
    splitMultiValue(context).tail,
    options.map((option) => ('text' in option ? undefined : option.label)),
  )

/** What the option would add to the text typed so far. */
export function ghostSuffix(context: LineItemFieldContext, option: LineItemOption | undefined): string {
  if (!option || 'text' in option) return ''
  const { tail } = splitMultiValue(context)
  // Only a label that begins with the tail can continue it: "da" and "Daily" give "ily", while a
  // match further inside the label gives an empty string.
  return option.label.toLowerCase().startsWith(tail.toLowerCase()) ? option.label.slice(tail.length) : ''
}
