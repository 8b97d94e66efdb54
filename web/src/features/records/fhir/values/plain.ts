// A bundle comes from outside and need not match its types: a list or a string may be anything.
import { isRecord } from '@common/is-record.ts'

export const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

export const listOf = <T>(value: readonly T[] | undefined): readonly T[] =>
  Array.isArray(value) ? value : []

export const objectsOf = <T extends object>(value: readonly T[] | undefined): T[] =>
  listOf(value).filter((entry) => isRecord(entry))

export const joinFilled = (parts: readonly (string | undefined)[], separator: string): string =>
  parts.filter(Boolean).join(separator)

/** The id at the end of "Patient/1", "urn:uuid:1" or a full address. */
export const idIn = (reference: unknown): string => trimmed(reference).split(/[/:]/).at(-1) ?? ''

/** "Patient/1", without the server's address before it. */
export const withoutServer = (reference: unknown): string => trimmed(reference).split('/').slice(-2).join('/')

export const capitalised = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)

/** For spreading optional fields into a row. */
export const filledFields = (fields: Record<string, string>): Record<string, string> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value))
