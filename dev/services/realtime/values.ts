/** The wire format of field values, each keyed by its type, and the operations that queries need on them. */
export interface Value {
  nullValue?: null
  booleanValue?: boolean
  /**
   * A string, because a 64-bit integer can exceed what a JavaScript number holds exactly.
   */
  integerValue?: string
  doubleValue?: number
  timestampValue?: string
  stringValue?: string
  arrayValue?: { values?: Value[] }
  mapValue?: { fields?: Fields }
}
export type Fields = Record<string, Value>

function toValue(plain: unknown): Value {
  if (plain === null || plain === undefined) return { nullValue: null }
  if (typeof plain === 'boolean') return { booleanValue: plain }
  if (typeof plain === 'string') return { stringValue: plain }
  // 2 becomes an integerValue of "2" and 2.5 a doubleValue; toPlain turns both back into numbers.
  if (typeof plain === 'number')
    return Number.isInteger(plain) ? { integerValue: String(plain) } : { doubleValue: plain }
  // Dates and arrays are objects too, so they must be recognised before the last line. A Date has
  // no entries and would end up as an empty map.
  if (plain instanceof Date) return { timestampValue: plain.toISOString() }
  if (Array.isArray(plain)) return { arrayValue: { values: plain.map(toValue) } }
  return { mapValue: { fields: toFields(plain) } }
}

export const toFields = (plain: object): Fields =>
  Object.fromEntries(Object.entries(plain).map(([name, value]) => [name, toValue(value)]))

/** Times become milliseconds, so that they can be compared. */
export function toPlain(value: Value | undefined): unknown {
  if (!value) return undefined
  if (value.integerValue !== undefined) return Number(value.integerValue)
  if (value.timestampValue !== undefined) return Date.parse(value.timestampValue)
  if (value.arrayValue) return (value.arrayValue.values ?? []).map(toPlain)
  if (value.mapValue)
    return Object.fromEntries(
      Object.entries(value.mapValue.fields ?? {}).map(([name, field]) => [name, toPlain(field)]),
    )
  // With "??" an empty string, 0 and false are kept. Only a value that has none of these types
  // becomes null.
  return value.stringValue ?? value.doubleValue ?? value.booleanValue ?? null
}

/** "a.`b.c`.d" is a, b.c, d. */
const partsOf = (path: string) =>
  Array.from(path.matchAll(/`((?:[^`\\]|\\.)*)`|([^.]+)/g), ([, quoted, simple]) =>
    quoted === undefined ? simple! : quoted.replace(/\\(.)/g, '$1'),
  )

export function fieldAt(fields: Fields | undefined, path: string): Value | undefined {
  const parts = partsOf(path)
  const last = parts.pop()!
  // Follows all parts but the last through nested maps. A part that is absent or no map makes the
  // result undefined instead of throwing.
  const owner = parts.reduce<Fields | undefined>((map, part) => map?.[part]?.mapValue?.fields, fields)
  return owner?.[last]
}

/** Writes one field in place, or removes it when there is no value. */
export function putField(fields: Fields, path: string, value: Value | undefined): void {
  const parts = partsOf(path)
  const last = parts.pop()!
  let owner = fields
  for (const part of parts) {
    // The copy leaves the nested map that was there untouched. Where the part was absent or no
    // map, an empty map takes its place, so a.b can be written into empty fields.
    const inner = { ...owner[part]?.mapValue?.fields }
    owner[part] = { mapValue: { fields: inner } }
    owner = inner
  }
  if (value) owner[last] = value
  else delete owner[last]
}

export interface Filter {
  compositeFilter?: { op: 'AND' | 'OR'; filters: Filter[] }
  fieldFilter?: { field: { fieldPath: string }; op: string; value: Value }
}

/**
 * Compares JSON text, so that arrays with equal content are equal though they are different
 * objects.
 */
const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)
const operators: Record<string, (field: never, value: never) => boolean> = {
  EQUAL: same,
  NOT_EQUAL: (a, b) => !same(a, b),
  LESS_THAN: (a, b) => a < b,
  LESS_THAN_OR_EQUAL: (a, b) => a <= b,
  GREATER_THAN: (a, b) => a > b,
  GREATER_THAN_OR_EQUAL: (a, b) => a >= b,
  // The filter's list has been made plain by now, so each entry is compared with the field as a
  // whole. ARRAY_CONTAINS is the reverse: there the field is the list.
  IN: (a, b: unknown[]) => b.some((one) => same(a, one)),
  ARRAY_CONTAINS: (a: unknown, b) => Array.isArray(a) && a.some((one) => same(one, b)),
}

export function fulfils(fields: Fields, filter: Filter | undefined): boolean {
  if (!filter) return true
  if (filter.compositeFilter) {
    const { op, filters } = filter.compositeFilter
    // With no filters inside, OR is false and AND is true.
    return op === 'OR'
      ? filters.some((one) => fulfils(fields, one))
      : filters.every((one) => fulfils(fields, one))
  }
  if (!filter.fieldFilter) throw new Error(`The stand-in knows no such filter: ${JSON.stringify(filter)}`)
  const { field, op, value } = filter.fieldFilter
  const found = fieldAt(fields, field.fieldPath)
  // A document without the field fails every operator, NOT_EQUAL included. A field that holds null
  // is found and does get compared.
  if (!found) return false
  const holds = operators[op]
  if (!holds) throw new Error(`The stand-in knows no filter ${op}`)
  // Both sides are made plain first, so an integerValue of "5" equals a doubleValue of 5, and
  // times compare as numbers.
  return holds(toPlain(found) as never, toPlain(value) as never)
}
