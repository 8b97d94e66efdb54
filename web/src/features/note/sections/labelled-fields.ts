// Shared by follow-up and admission: a flat payload, shown as labelled fields.

import type { JSONContent } from '@tiptap/core'
import { isHiddenCodeKey } from '../blocks/hidden-code-fields'
import { childrenOf, inlineBlock, nodeText } from './nodes'
import { isScalar, textOf, trimmedText } from './payload'
import type { SectionPayload } from './section'

export type Field = [name: string, text: string]

/** The payload's extra fields, beyond those that its kind defines, by key. */
export function extraFields(payload: SectionPayload, ownKeys: readonly string[]): Field[] {
  return Object.entries(payload)
    .filter(([key, value]) => !ownKeys.includes(key) && !isHiddenCodeKey(key) && isScalar(value))
    .map(([key, value]) => [key, trimmedText(value)])
}

/** One labelled line for each non-empty field. */
export function fieldsMarkdown(fields: Field[]): string {
  return fields.flatMap(([label, text]) => (text ? `**${label}**: ${text}` : [])).join('\n')
}

/** Struck-out text is not valid, so "~~500 mg~~ 250 mg" is the one piece of markdown in a field. */
const struckText = /~~(\S|\S.*?\S)~~/

export const withoutStruckText = (text: string) =>
  text
    .split(struckText)
    .filter((_, index) => index % 2 === 0)
    .join('')
    .trim()

export function fieldBlock(type: string, text: string, attrs: JSONContent['attrs']): JSONContent {
  const content = text.split(struckText).map((text, index) => ({
    type: 'text',
    text,
    ...(index % 2 === 1 && { marks: [{ type: 'strike' }] }),
  }))
  return inlineBlock(
    type,
    content.filter(({ text }) => text),
    attrs,
  )
}

const withStrikes = (child: JSONContent) =>
  child.marks?.some(({ type }) => type === 'strike') ? { ...child, text: `~~${child.text}~~` } : child

/** A block's fields by key. Two fields of one key are joined, so that neither text is lost. */
export function readFields(block: JSONContent | undefined, fieldType: string): Map<string, string> {
  const fields = new Map<string, string>()
  for (const field of childrenOf(block, fieldType)) {
    const key = textOf(field.attrs?.keyName ?? 'notes')
    fields.set(
      key,
      [fields.get(key), nodeText({ content: field.content?.map(withStrikes) })].filter(Boolean).join('\n'),
    )
  }
  return fields
}

export function extraEntries(fields: Map<string, string>, ownKeys: readonly string[]): SectionPayload {
  return Object.fromEntries([...fields].filter(([key, text]) => text && !ownKeys.includes(key)))
}
