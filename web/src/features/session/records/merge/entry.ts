// Reads a row of a clinical table or a list as what it is about and what it says.
import type { JSONContent } from '@tiptap/core'
import { comparableDay } from '@common/local-day.ts'
import {
  cellText,
  comparableMedicine,
  configByRowName,
  isHiddenCodeKey,
  isRowEmpty,
  recordOrEmpty,
  vitalTableConfig,
} from '@/features/note/blocks'
import { normalised, textOf } from './nodes'

export interface Entry {
  row: JSONContent
  /** The catalogue's. */
  id: string
  name: string
  /** The name without the strength: "Metformin 1000 mg" and "Metformin 500 mg" are one medicine. */
  subject: string
  /** What it says besides the name, such as "status:yes". */
  details: string[]
  /** What was stopped, absent or denied is only copied where the note doesn't mention the thing at all. */
  isDenied: boolean
}

const columnsOf = (type = '') =>
  type === vitalTableConfig.rowName ? vitalTableConfig.columns : (configByRowName(type)?.columns ?? [])

/** As the doctor knows it. */
export function shownName({ type, attrs = {}, content = [] }: JSONContent): string {
  const name = cellText(attrs[columnsOf(type)[0]?.key ?? 'keyName'])
  return (name || textOf({ content: type === 'lineItem' ? content.slice(0, 1) : content })).trim()
}

function cellsOf({ type, attrs = {}, content = [] }: JSONContent): [key: string, value: unknown][] {
  if (type === 'kvItem') return [['text', textOf({ content })]]
  if (type === 'lineItem')
    return content.slice(1).map((detail) => [textOf(detail.content?.[0]), textOf(detail.content?.[1])])
  const columns = columnsOf(type).filter(({ forceHidden }, index) => index > 0 && !forceHidden)
  return [
    ...columns.map(({ key }) => [key, attrs[key]] as [string, unknown]),
    // A vital's notes say on which day it was measured
    ['date', type === 'vitalRow' ? attrs.notes : attrs.date],
    ...Object.entries(recordOrEmpty(attrs.customFields)).filter(([key]) => !isHiddenCodeKey(key)),
  ]
}

/** Such as "Insulin 30/70 (10 units, At night)". */
export function withDetails(name: string, details: unknown[]): string {
  const texts = new Set(details.map((one) => cellText(one).trim()).filter(Boolean))
  return texts.size > 0 ? `${name} (${[...texts].join(', ')})` : name
}

export const describe = (row: JSONContent) =>
  withDetails(
    shownName(row),
    cellsOf(row).map(([, cell]) => cell),
  )

function detailsOf(row: JSONContent): string[] {
  const details = cellsOf(row).flatMap(([key, cell]) => {
    const text = comparableDay(normalised(cell)).replace(/(?<=\d) (?=[a-z])/g, '')
    return text ? `${normalised(key)}:${text}` : []
  })
  // The blank line of a form may have a unit and a normal range
  const isBlank = !details.some((one) => one.startsWith('value:'))
  return [...new Set(details.filter((one) => !isBlank || !/^(unit|normal_range|reference_range):/.test(one)))]
}

const DENIAL =
  'no|never|absent|negative|inactive|remission|resolved|stop|stopped|cancelled|completed|on hold|not taken'
const DENIED_NAME = new RegExp(` \\((${DENIAL})\\)$`)
const DENIED_DETAIL = new RegExp(`^(status|notes):(${DENIAL})\\b`)

const STRENGTH = / (\d|(mg|mcg|µg|g|ml|iu|units?)\b)\S*(?= |$)/g

export function entryOf(row: JSONContent): Entry {
  const details = detailsOf(row)
  const title = normalised(shownName(row))
  const name = title.replace(DENIED_NAME, '') || details.join()
  const isMedicine = row.type === 'medicationRow'
  return {
    row,
    id: cellText(row.attrs?.[columnsOf(row.type)[0]?.onSelect?.idAttr ?? 'codeId']),
    name: isMedicine ? comparableMedicine(name) : name,
    subject: isMedicine ? comparableMedicine(name.replace(STRENGTH, '')) : name,
    details,
    isDenied: DENIED_NAME.test(title) || details.some((one) => DENIED_DETAIL.test(one)),
  }
}

const TEXT_ROWS = ['vitalRow', 'kvItem', 'lineItem', 'listItem', 'tableRow']

/** False for any other node. */
export function isBlankRow(row: JSONContent): boolean {
  const { type = '', attrs = {} } = row
  const config = configByRowName(type)
  return config ? isRowEmpty(config, attrs) : TEXT_ROWS.includes(type) && !entryOf(row).name
}
