/*
 * Reads symptom items written as Markdown text into an editable line-item list, and writes the
 * list back as text. Writing uses the parenthesised form that the reader understands, so a symptom
 * with details can make the round trip.
 */
import type { JSONContent } from '@tiptap/core'
import { detailLabel, lineItemCategoryKeys } from '../../blocks'
import { buildLineItemList, lineItemsOf, readLineItem, type Detail, type LineItemEntry } from '../line-items'
import type { NoteSection, SectionPayload } from '../section'
import { listItems } from './list'

export function isSymptomList({ kind, key, display_name }: NoteSection): boolean {
  return kind === 'LIST' && /symptom/i.test(`${key} ${display_name}`)
}

export function buildSymptomList(payload: SectionPayload): JSONContent {
  return buildLineItemList(lineItemCategoryKeys.symptoms, listItems(payload).filter(Boolean).map(readSymptom))
}

/** "**Cough** (Since: 5 days; Severity: Mild)", or "**Cough** — Since: 5 days | Severity: Mild" */
const symptomForm = /^\*\*(.+?)\*\*(?:\s*\((.*)\)|\s+—\s+(.*))?$/s

/** An item in any other format is taken whole as the name. */
function readSymptom(text: string): LineItemEntry {
  // Without a match the name and both detail groups are undefined. A bold name alone does match,
  // and gives an empty list of details.
  const [, name, inParentheses, afterDash] = symptomForm.exec(text) ?? []
  const parts = inParentheses?.split('; ') ?? afterDash?.split(' | ') ?? []
  const details = readDetails(parts)
  return { name: (name && details ? name : text).replaceAll('**', ''), details: details ?? [] }
}

/**
 * A value may itself contain the separator, so a part without ": " is joined to the value before
 * it: "Since: 5 days; on and off" stays one detail. If the first part has no label the result is
 * undefined, which makes readSymptom keep the whole text as the name.
 */
function readDetails(parts: string[]): Detail[] | undefined {
  const details: Detail[] = []
  for (const part of parts) {
    const colon = part.indexOf(': ')
    const previous = details.at(-1)
    if (colon > 0) details.push([detailLabel(part.slice(0, colon)), part.slice(colon + 2).trim()])
    else if (previous) previous[1] = `${previous[1]}; ${part.trim()}`
    else return undefined
  }
  return details
}

export function symptomItemText(symptom: {
  name: string
  attributes: readonly { label: string; value: string }[]
}): string {
  const name = symptom.name.trim()
  const pairs = symptom.attributes
    .filter(({ value }) => value.trim())
    .map(({ label, value }) => `${detailLabel(label)}: ${value.trim()}`)
  // Without a name the result is an empty string, which readSymptomList filters out; a name
  // without filled attributes is written without bold.
  return name && pairs.length ? `**${name}** (${pairs.join('; ')})` : name
}

export function readSymptomList(list: JSONContent): SectionPayload {
  const items = lineItemsOf(list)
    .map(readLineItem)
    .map(({ name, details }) =>
      symptomItemText({ name, attributes: details.map(([label, value]) => ({ label, value })) }),
    )
  return { items: items.filter(Boolean) }
}
