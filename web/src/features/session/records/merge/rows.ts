// Finds the copied rows that a table or list already has, and what they can add to the existing rows.
import type { JSONContent } from '@tiptap/core'
import { comparableDay } from '@common/local-day.ts'
import {
  cellText,
  comparableMedicine,
  configByRowName,
  lineItemCategoryKeys,
  recordOrEmpty,
  type TableConfig,
} from '@/features/note/blocks'
import { childrenOf, normalised, textOf } from './nodes'

const FILLABLE_KINDS = ['text', 'dropdown', 'picker', 'value', 'phone']

function attr(row: JSONContent, name: string | undefined): string {
  const text = name ? normalised(row.attrs?.[name]) : ''
  return name === 'drug_name' ? comparableMedicine(text) : text
}
const customFieldsOf = (row: JSONContent) => recordOrEmpty(row.attrs?.customFields)
const dateCellOf = (row: JSONContent) => normalised(customFieldsOf(row).date)

const attributesOf = (lineItem: JSONContent) =>
  childrenOf(lineItem).filter(({ type }) => type === 'lineItemAttribute')
const attributeName = (attribute: JSONContent) => normalised(textOf(attribute.content?.[0]))
const attributeValue = (attribute: JSONContent) => normalised(textOf(attribute.content?.[1]))

function catalogueId({ columns }: TableConfig, row: JSONContent): string | undefined {
  return columns
    .flatMap(({ onSelect, picker }) => [onSelect?.idAttr, onSelect?.nalvoIdAttr, picker?.idAttr])
    .map((name) => attr(row, name))
    .find(Boolean)
}

/** What a row is about. Both are empty for a row that nothing identifies. */
function identityOf(row: JSONContent): { id: string; name: string } {
  const config = configByRowName(row.type)
  if (config) {
    // "Negative" on another day is another result
    const day = row.type === 'labResultRow' ? comparableDay(attr(row, 'date') || dateCellOf(row)) : ''
    const onDay = (text = '') => text && text + day
    return { id: onDay(catalogueId(config, row)), name: onDay(attr(row, config.columns[0]?.key)) }
  }
  if (row.type === 'lineItem') return { id: attr(row, 'codeId'), name: normalised(textOf(row.content?.[0])) }
  // The notes say when or how it was measured: the same value on another day is another reading.
  const vital = ['vital_name', 'value', 'unit', 'notes'].map((name) => attr(row, name))
  if (row.type === 'vitalRow') return { id: '', name: vital.join('|') }
  if (row.type === 'kvItem') return { id: '', name: attr(row, 'keyName') }
  return { id: '', name: row.type === 'listItem' ? normalised(textOf(row)) : '' }
}

/** A row's non-empty cells, by name. */
function cellsOf(row: JSONContent): Map<string, string> {
  const config = configByRowName(row.type)
  const cells: [string, string][] = []
  if (config) {
    // A lab result's date has no column.
    for (const key of [...config.columns.map((column) => column.key), 'date'])
      cells.push([key, attr(row, key)])
    for (const [key, value] of Object.entries(customFieldsOf(row)))
      cells.push([`custom:${key}`, normalised(value)])
  } else if (row.type === 'lineItem') {
    cells.push(['name', normalised(textOf(row.content?.[0]))])
    for (const one of attributesOf(row)) cells.push([`attribute:${attributeName(one)}`, attributeValue(one)])
  } else cells.push(['name', attr(row, 'keyName')], ['text', normalised(textOf(row))])
  return new Map(cells.filter(([, value]) => value))
}

const KNOWN_ROW_TYPES = ['vitalRow', 'kvItem', 'lineItem', 'listItem', 'tableRow']

export function isBlankRow(row: JSONContent): boolean {
  if (row.type === 'vitalRow') return !attr(row, 'vital_name') && !attr(row, 'value')
  const isKnown = configByRowName(row.type) || KNOWN_ROW_TYPES.includes(row.type ?? '')
  return Boolean(isKnown) && !identityOf(row).id && cellsOf(row).size === 0
}

/** One regimen: the frequency or length of one dose must not go onto another dose. */
const REGIMEN = ['strength', 'dosage', 'frequency', 'timing', 'duration', 'quantity']

/** "In 3 months" counts from the earlier visit, and is today for a test that is ordered now. */
const DUE = ['test_on', 'repeat_on']

/**
 * Instructions that no earlier dose may stand beside, such as "Stop" or "Reduce to half". Not "Stop if it itches" or "Do
 * not stop early".
 */
const CHANGES_DOSE =
  /\b(?<!\b(not|don.t|never) )(stop(ped)?|discontinued?|(with)?h[eo]ld|omit|increased?|reduced?|decreased?)\b(?! (if|when)\b)/

const changesDose = (own: Map<string, string>, other: Map<string, string>) =>
  own.get('notes') !== other.get('notes') &&
  [own, other].some((cells) => CHANGES_DOSE.test(cells.get('notes') ?? ''))

/** "Rash" or "Asthma" without a status says that it is there, so no such status may be filled in. */
const DENIAL = /\b(absent|no|not|never|negative|stopped|refuted|ruled out|resolved|inactive|remission)\b/

/** What the name says that there is none of: "fever" for "fever (absent)", or a medicine that was stopped. */
function deniedBy(name: string): string | undefined {
  const [, subject, qualifier = ''] = /^(.+?) ?\(([^()]+)\)$/.exec(name) ?? []
  return DENIAL.test(qualifier) ? subject : undefined
}

/** Whether both name a value, and not the same. */
const conflict = (own: string | undefined, incoming: string | undefined) =>
  Boolean(own && incoming) && own?.replaceAll(' ', '') !== incoming?.replaceAll(' ', '')

function fillLineItem(target: JSONContent, incoming: JSONContent): JSONContent {
  const filledNames = attributesOf(target).filter(attributeValue).map(attributeName)
  const taken = attributesOf(incoming).filter(
    (one) => attributeValue(one) && !filledNames.includes(attributeName(one)),
  )
  if (taken.length === 0) return target
  const replaced = attributesOf(target).filter((own) =>
    taken.some((one) => attributeName(one) === attributeName(own)),
  )
  return {
    ...target,
    content: [...childrenOf(target).filter((child) => !replaced.includes(child)), ...taken],
  }
}

/** The target with its empty cells filled; the same object if there was nothing to fill. */
function fillRow(target: JSONContent, incoming: JSONContent): JSONContent {
  if (target.type === 'lineItem') return fillLineItem(target, incoming)
  if (target.type === 'kvItem')
    return normalised(textOf(target)) ? target : { ...target, content: incoming.content }
  // What is done today is another sitting than the earlier one
  if (target.type === 'procedureRow') return target
  const [own, other] = [cellsOf(target), cellsOf(incoming)]
  const differs = (key: string) => conflict(own.get(key), other.get(key))
  // "Until 05 Mar 2024" is not the end of today's course
  const dated = /^until .*\d{4}$/.test(other.get('duration') ?? '') ? ['duration'] : []
  const isChanged = target.type === 'medicationRow' && changesDose(own, other)
  const kept = isChanged || [...REGIMEN, 'route'].some(differs) ? [...REGIMEN, 'notes'] : dated
  const fillable = (configByRowName(target.type)?.columns ?? []).filter(
    ({ key, kind }) => FILLABLE_KINDS.includes(kind) && ![...DUE, ...kept].includes(key),
  )
  const cells = fillable
    .filter(({ key }) => attr(incoming, key) && !attr(target, key))
    .map(({ key }): [string, unknown] => [key, incoming.attrs?.[key]])
  const ownCustom = new Map(Object.entries(customFieldsOf(target)))
  const custom = Object.entries(customFieldsOf(incoming)).filter(
    ([key, value]) => normalised(value) && !normalised(ownCustom.get(key)),
  )
  if (cells.length + custom.length === 0) return target
  const customFields = Object.fromEntries([...ownCustom, ...custom])
  return {
    ...target,
    attrs: { ...target.attrs, ...Object.fromEntries(cells), ...(custom.length > 0 && { customFields }) },
  }
}

/** Where another start is another episode. In the medical history it is the same illness. */
const EPISODIC: unknown[] = [lineItemCategoryKeys.symptoms, lineItemCategoryKeys.diagnosis]

/** "08 Oct 2026", "Oct 2026" or "3 days as of 08 Oct 2026". */
const DATED = /(^|as of )(\d\d )?[a-z]{3} \d{4}$/

const describe = (row: JSONContent) => ({ row, ...identityOf(row), cells: cellsOf(row) })
type Described = ReturnType<typeof describe>

/** By catalogue id if both have one. A medicine that was typed has none. */
const isSameItem = (a: Described, b: Described) => (a.id && b.id ? a.id === b.id : a.name === b.name)
const agree = (a: Described, b: Described) =>
  [...b.cells].every(([name, value]) => !conflict(a.cells.get(name), value))
const covers = (a: Described, b: Described) =>
  agree(a, b) && [...b.cells.keys()].every((name) => a.cells.has(name))
const areEqual = (a: Described, b: Described) => isSameItem(a, b) && covers(a, b) && covers(b, a)

/**
 * Two measurements, two clinics of a doctor, or the illnesses of two relatives or sides. What is said of one must not go
 * onto the other.
 */
const areDistinct = (a: Described, b: Described) =>
  ['value', 'unit', 'hospital', 'attribute:relation', 'attribute:site'].some((name) =>
    conflict(a.cells.get(name), b.cells.get(name)),
  )

/** For a diagnosis, the note editor offers a duration where a record has the start. */
const startOf = ({ cells }: Described) => cells.get('attribute:since') ?? cells.get('attribute:duration')

const hasDatedStart = ({ cells }: Described) =>
  ['since', 'duration', 'onset'].some((name) => DATED.test(cells.get(`attribute:${name}`) ?? ''))

const statusOf = ({ cells }: Described) => cells.get('status') ?? cells.get('attribute:status')
const remarkOf = ({ cells }: Described) =>
  cells.get('detail') ?? cells.get('attribute:note') ?? cells.get('attribute:notes')

/** Details belong to a status: "Both legs" must not go onto an absent oedema, nor "clear" beside "Crepitations". */
function statusAllowsFilling(own: Described, incoming: Described): boolean {
  const [status, copied] = [statusOf(own), statusOf(incoming)]
  if (!copied) return !status
  if (status) return !conflict(status, copied)
  const remark = remarkOf(own)
  return !DENIAL.test(copied) && (!remark || remark === remarkOf(incoming))
}

const TIMES_OF_DAY = [/morning|breakfast/, /noon|lunch/, /evening|night|dinner|bedtime/]

/** Whether it is taken in the morning, at noon and at night: "1-0-1", or "Once a day" with "Before dinner". */
function timesOfDay({ cells }: Described): boolean[] {
  const frequency = cells.get('frequency') ?? ''
  if (/^\S+-\S+-\S+$/.test(frequency)) return frequency.split('-').map((dose) => dose !== '0')
  return TIMES_OF_DAY.map((time) => time.test(`${frequency} ${cells.get('timing')} ${cells.get('notes')}`))
}

const sideOf = ({ cells }: Described) =>
  /\b(left|right)\b/.exec(`${cells.get('route')} ${cells.get('notes')}`)?.[0]

/** Such as an insulin's evening dose beside the one of the morning, or the drops for the other eye. */
function areSeparateDoses(a: Described, b: Described): boolean {
  const [own, other] = [timesOfDay(a), timesOfDay(b)]
  const areOtherTimes =
    own.includes(true) && other.includes(true) && !own.some((taken, time) => taken && other[time])
  return areOtherTimes || conflict(sideOf(a), sideOf(b))
}

/**
 * Whether the note has a new dose instead of this one of several earlier ones, or has the medicine as stopped. A separate one
 * still holds.
 */
function isReplaced(own: Described[], one: Described, doses: Described[]): boolean {
  if (one.row.type !== 'medicationRow' || doses.length < 2) return false
  const areSame = (row: Described, dose: Described) => agree(row, dose) && !changesDose(row.cells, dose.cells)
  const changed = own.filter((row) => !doses.some((dose) => areSame(row, dose)))
  // A row that was copied from another of the doses is not this one, though it may have no other details
  const isOther = (row: Described) => doses.some((dose) => dose !== one && areEqual(row, dose))
  const isKept = own.some((row) => areSame(row, one) && !isOther(row))
  return !isKept && changed.some((row) => !areSeparateDoses(row, one))
}

const yearOf = (text = '') => /\d{4}$/.exec(text)?.[0]

/**
 * What must be in the note though that has an entry of the name. "Penicillin: no" must not keep out another hospital's
 * anaphylaxis, nor the angioplasty of 2019 this year's.
 */
function isFurtherEntry(category: unknown, own: Described, incoming: Described): boolean {
  const differs = (name: string, part = (text?: string) => text) =>
    conflict(part(own.cells.get(`attribute:${name}`)), part(incoming.cells.get(`attribute:${name}`)))
  if (category === 'past_procedure') return differs('since', yearOf)
  const isAllergy = category === 'drug_allergy' || category === 'other_allergy'
  return isAllergy && !DENIAL.test(statusOf(incoming) ?? '') && (differs('status') || differs('reaction'))
}

/** As the doctor knows it. */
export function shownName({ type, attrs = {}, content }: JSONContent): string {
  const key = configByRowName(type)?.columns[0]?.key ?? 'keyName'
  return cellText(attrs[key] ?? attrs.vital_name).trim() || textOf(content?.[0]).trim()
}

export interface RowMergeResult {
  /** The target's rows, some of them filled. */
  existingRows: JSONContent[]
  /** The incoming rows to append. */
  rows: JSONContent[]
  skipped: number
  filled: number
  /** The names of the incoming rows that the target has with other details, or without some of them. */
  differing: string[]
}

/**
 * An incoming row fills in or duplicates the target's row for the same item. Several rows for one item, such
 * as the steps of a taper, are distinct: each is new unless a row of the target has the same content.
 */
export function mergeCopiedRows(target: JSONContent, incoming: JSONContent): RowMergeResult {
  const existingRows = [...childrenOf(target)]
  const all = childrenOf(incoming).map(describe)
  const isIdentified = ({ id, name }: Described) => Boolean(id || name)
  const distinct = all.filter(
    (one, index) => !isIdentified(one) || all.findIndex((other) => areEqual(one, other)) === index,
  )
  const skipped = all.length - distinct.length
  const result = { existingRows, rows: [] as JSONContent[], skipped, filled: 0, differing: [] as string[] }
  const ownRows = existingRows.map(describe)
  const unclaimed = new Set(ownRows)

  for (const one of distinct) {
    const denied = deniedBy(one.name)
    const isSame = (other: Described) => isSameItem(other, one)
    if (
      (denied && existingRows.some((row) => identityOf(row).name === denied)) ||
      isReplaced(ownRows.filter(isSame), one, distinct.filter(isSame))
    ) {
      result.skipped++
      result.differing.push(shownName(one.row))
      continue
    }
    const candidates = [...unclaimed].filter(isSame)
    const isAlone = distinct.every((other) => other === one || !isSame(other))
    const sameItem =
      candidates.find((own) => agree(own, one)) ??
      (isAlone ? candidates.find((own) => !areDistinct(own, one)) : undefined)
    const match = candidates.find((own) => covers(own, one)) ?? (isIdentified(one) ? sameItem : undefined)
    if (!match || isFurtherEntry(target.attrs?.categoryKey, match, one)) {
      result.rows.push(one.row)
      continue
    }
    unclaimed.delete(match)
    // Last year's headache may have been severe; this week's need not be.
    // Nor did a fever without a start begin with the one of October.
    const isOtherEpisode =
      EPISODIC.includes(target.attrs?.categoryKey) &&
      (conflict(startOf(match), startOf(one)) || (!startOf(match) && hasDatedStart(one)))
    const canFill = !isOtherEpisode && statusAllowsFilling(match, one)
    const filled = canFill ? fillRow(match.row, one.row) : match.row
    existingRows[existingRows.indexOf(match.row)] = filled
    result[filled === match.row ? 'skipped' : 'filled']++
    if (!covers(describe(filled), one)) result.differing.push(shownName(one.row))
  }
  return result
}
