/** Settings may come from a page, the native helper or a file: each field is parsed separately, with a default. */
import { isRecord } from '../../common/is-record.ts'

export const asRecord = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

/** Also accepts the strings "true" and "false", and the numbers 1 and 0. */
export function lenientBoolean<T extends boolean | null>(value: unknown, otherwise: T): boolean | T {
  const plain = typeof value === 'string' ? value.trim().toLowerCase() : value
  if (plain === true || plain === 'true' || plain === 1) return true
  if (plain === false || plain === 'false' || plain === 0) return false
  return otherwise
}
