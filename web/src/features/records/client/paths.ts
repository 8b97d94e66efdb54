import { NalvoCareApiError } from './errors'

export const DOCUMENTS = '/mr/api/v1/docs'
export const CASES = '/mr/api/v1/cases'

/** Encoding leaves dots alone, and a URL treats "." and ".." as relative path segments. */
function segment(id: string): string {
  if (/^\.{0,2}$/.test(id)) throw new NalvoCareApiError(`"${id}" is not a valid id`)
  return encodeURIComponent(id)
}

export const documentPath = (id: string) => `${DOCUMENTS}/${segment(id)}`
export const casePath = (id: string) => `${CASES}/${segment(id)}`
export const parameterPath = (id: string) => `/api/d/v1/parameters/${segment(id)}`

/** Appends the keys that have a value. */
export function withQuery(path: string, query: Record<string, string | number | undefined>): string {
  const pairs = Object.entries(query).flatMap(([key, value]) =>
    value === undefined || value === '' ? [] : [[key, String(value)]],
  )
  return pairs.length > 0 ? `${path}?${new URLSearchParams(pairs).toString()}` : path
}

export const patientHeader = (oid: string | undefined): Record<string, string> =>
  oid ? { 'x-pt-id': oid } : {}
