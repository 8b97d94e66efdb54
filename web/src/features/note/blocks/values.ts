// Payloads and stored attributes come from a language model or an older version: any value may have any type.

import { isRecord } from '@common/is-record.ts'
import { isHiddenCodeKey } from './hidden-code-fields'

/** Shared defaults, so that components that compare by identity see no change. */
export const EMPTY_LIST: readonly never[] = Object.freeze([])
export const EMPTY_RECORD: Readonly<Record<string, never>> = Object.freeze({})

export function isScalar(value: unknown): value is string | number | boolean {
  return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean'
}

export function listOrEmpty(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

export function recordOrEmpty(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : EMPTY_RECORD
}

/** Any value as text. A list or an object is spelled out, so that the doctor still gets to read it. */
export function cellText(value: unknown): string {
  if (isScalar(value)) return String(value)
  if (!isRecord(value)) return listOrEmpty(value).map(cellText).filter(Boolean).join(', ')
  return Object.entries(value)
    .flatMap(([key, part]) => {
      const text = isHiddenCodeKey(key) ? '' : cellText(part)
      return text ? `${key}: ${text}` : []
    })
    .join('; ')
}

/** A line such as "+ ve for NS1", "- ve", "- 2.50 DS", "> 3 weeks", "# R femur" or "# L4" is a value, and no markup. */
export const SIGNED_VALUE =
  /^ *(\+|# +(\p{Ll}|\d+(st|nd|rd|th)?\b(?![.)])|[CTDLS]\d|\(?[RL]t?\b|(NOF|Neck of|Shaft|Distal|Proximal|Tibia|Fibula|Femur|Humerus|Radius|Ulna|Clavicle|Patella|Ribs?)\b)|[-*] +([Vv][Ee]\b|\d+\.\d+ ?[Dd]|\d+ ?[Dd][SCsc]\b)|> *[-+.=]* *\p{N})/u

/** A note has no superscript: a 9 that a tag or a style raises becomes "^9". "2<sup>nd</sup>" needs no marker. */
export const markExponents = (html: string) =>
  html.replace(
    /(?<!\^)<(?:sup\b|\w+\b[^>]*vertical-align: ?super)[^>]*>(?:\s|<[^/>][^>]*>)*(?=[-−+]?\d)/gi,
    '^$&',
  )
