// What follow-up and admission share: a flat payload, shown as labelled fields.

import { isHiddenCodeKey } from '../blocks/hidden-code-fields'
import { isScalar, trimmedText } from './payload'
import type { SectionPayload } from './section'

export type Field = [name: string, text: string]

/** The fields that a payload brings beyond its kind's own, by key. */
export function furtherFields(payload: SectionPayload, ownKeys: readonly string[]): Field[] {
  return Object.entries(payload)
    .filter(([key, value]) => !ownKeys.includes(key) && !isHiddenCodeKey(key) && isScalar(value))
    .map(([key, value]) => [key, trimmedText(value)])
}

/** One line for each field that has a text, under its label. */
export function fieldsMarkdown(fields: Field[]): string {
  return fields.flatMap(([label, text]) => (text ? `**${label}**: ${text}` : [])).join('\n')
}
