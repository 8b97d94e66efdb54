// Converts what the agent writes to nodes of the note's schema.

import type { JSONContent } from '@tiptap/core'
import type { Node, Schema } from '@tiptap/pm/model'
import { isRecord } from '@common/is-record.ts'
import { markdownToEditorJson } from '@/features/editor'
import { cellText, listOrEmpty, medicalHistoryCategoryOf, recordOrEmpty } from '@/features/note/blocks'
import { converterOf, sectionToBlock } from '@/features/note/sections'
import type { NewSection } from '../compile/ops'
import type { Planner } from './plan'

function checkedNode(schema: Schema, json: JSONContent): Node {
  const node = schema.nodeFromJSON(json)
  node.check()
  return node
}

/** Undefined when the note cannot hold what the markdown contains. */
export function markdownToNodes(markdown: string, schema: Schema): Node[] | undefined {
  try {
    return (markdownToEditorJson(markdown).content ?? []).map((json) => checkedNode(schema, json))
  } catch {
    return undefined
  }
}

export const onlyParagraphOf = (nodes: readonly Node[] | undefined) =>
  nodes?.length === 1 && nodes[0]!.type.name === 'paragraph' ? nodes[0] : undefined

export function sectionRecordToNode(planner: Planner, section: NewSection, order: number): Node {
  requireKnownKeys(planner, section)
  try {
    const status = { state: 'ready', error: null } as const
    const record = { ...withAllergyCategories(section), order, status, edited_by_user: true }
    return checkedNode(planner.schema, sectionToBlock(record))
  } catch {
    return planner.refuse(`The payload does not fit a ${section.kind} section.`)
  }
}

const NAME_COLUMNS = new Map<string, string>([
  ['PATIENT_MEDICAL_HISTORY', 'condition'],
  ['DIAGNOSIS', 'diagnosis'],
  ['KEY_VALUE', 'key'],
])

/** A list that was given as "markdown", or an allergy as "allergen", would be missing in the note. */
function requireKnownKeys(planner: Planner, { kind, payload }: NewSection): void {
  const mainKey = converterOf(kind)?.mainKey
  // A follow-up and an admission show any field
  if (!mainKey || mainKey === 'notes') return
  const hasContent = mainKey === 'markdown' ? 'markdown' in payload : Array.isArray(payload[mainKey])
  if (!hasContent && Object.keys(payload).some((key) => key !== 'headers'))
    planner.refuse(`The payload of a ${kind} section needs ${mainKey}.`)

  const column = NAME_COLUMNS.get(kind)
  if (column && listOrEmpty(payload[mainKey]).some((row) => isRecord(row) && !(column in row)))
    planner.refuse(`Each row needs a ${column}.`)
}

/** Among the allergies, the agent may call a row's category "drug", or leave it out. It would count as an illness. */
function withAllergyCategories(section: NewSection): NewSection {
  const { display_name, kind, payload } = section
  const isOnlyAllergies = /allerg/i.test(display_name) && !/history/i.test(display_name)
  if (kind !== 'PATIENT_MEDICAL_HISTORY' || !isOnlyAllergies) return section
  const rows = listOrEmpty(payload.rows).map((row) => {
    const category = cellText(recordOrEmpty(row).category)
    const isUnknown = category !== 'condition' && medicalHistoryCategoryOf(category) === 'condition'
    return isUnknown ? { ...recordOrEmpty(row), category: `${category} allergy` } : row
  })
  return { ...section, payload: { ...payload, rows } }
}
