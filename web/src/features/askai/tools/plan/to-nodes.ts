// Converts what the agent writes to nodes of the note's schema.

import type { JSONContent } from '@tiptap/core'
import type { Node, Schema } from '@tiptap/pm/model'
import { markdownToEditorJson } from '@/features/editor'
import { sectionToBlock } from '@/features/note/sections'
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
  try {
    const status = { state: 'ready', error: null } as const
    return checkedNode(planner.schema, sectionToBlock({ ...section, order, status, edited_by_user: true }))
  } catch {
    return planner.refuse(`The payload does not fit a ${section.kind} section.`)
  }
}
