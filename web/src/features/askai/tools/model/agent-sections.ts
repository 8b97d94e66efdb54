// A note as the agent reads it. The versions let the agent prove that it edits what it has read.

import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { hashJson } from '@common/canonical-json.ts'
import { listOrEmpty, recordOrEmpty, type CustomColumn } from '@/features/note/blocks'
import { blocksToPayload, type SectionKind, type SectionPayload } from '@/features/note/sections'
import { NoteToolError, type AskAiSuggestion } from '../../suggestions'
import { jsonOf, sectionKindOf, sectionTitleOf, splitNoteSections, type NoteSegment } from './segments'
import { fixedOptionsOf, sectionTable } from './tables'

/**
 * `version` is a hash of `display_name`, `kind` and `payload`. The key and the columns are not
 * part of it.
 */
export interface AgentSection {
  key: string
  version: string
  display_name: string
  kind: SectionKind
  payload: SectionPayload
  columns?: (CustomColumn & { options?: readonly string[] })[]
}

/**
 * Has no key, because the key can depend on the section's place while this content is cached by
 * node.
 */
type SectionContent = Omit<AgentSection, 'key'>

/** Whether a kind's payload is rows. */
const IS_TABLE_KIND: Record<SectionKind, boolean> = {
  LIST: false,
  TABLE: true,
  KEY_VALUE: false,
  NARRATIVE: false,
  MEDICATION_TABLE: true,
  VITAL_TABLE: true,
  LAB_RESULTS: true,
  LAB_INVESTIGATIONS: true,
  PROCEDURES: true,
  PATIENT_MEDICAL_HISTORY: true,
  EXAMINATION_FINDINGS: true,
  DIAGNOSIS: false,
  FOLLOW_UP: false,
  IP_ADMISSION: false,
  REFERRAL: true,
}

export const SECTION_KINDS = Object.keys(IS_TABLE_KIND) as SectionKind[]
export const TABLE_SECTION_KINDS = new Set(SECTION_KINDS.filter((kind) => IS_TABLE_KIND[kind]))

/**
 * Left out of what the agent reads, and so out of the version: a change to these alone does not
 * make a section stale.
 */
const SUGGESTION_ONLY_ROW_KEYS = new Set([
  'suggestions',
  'original_drug_name',
  'match_type',
  'raw_name',
  'ai_suggestion',
  'suggested_values',
  'handled_suggestions',
])

/**
 * Drops null, undefined and empty text but keeps 0 and false: `{ dose: '', count: 0 }` becomes `{
 * count: 0 }`. An empty cell and a missing one therefore give the same version.
 */
const cleanRow = (row: unknown) =>
  Object.fromEntries(
    Object.entries(recordOrEmpty(row)).filter(
      ([key, value]) => !SUGGESTION_ONLY_ROW_KEYS.has(key) && (value ?? '') !== '',
    ),
  )

/**
 * The hash is taken before `version` is added, over exactly these three fields. Adding a field
 * here changes the version of every section.
 */
function versioned(display_name: string, kind: SectionKind, payload: SectionPayload): SectionContent {
  const content = { display_name, kind, payload }
  return { version: hashJson(content), ...content }
}

/**
 * Table kinds keep only their cleaned rows as payload.
 */
function readContent(section: NoteSegment): SectionContent {
  const kind = sectionKindOf(section)
  const title = sectionTitleOf(section)
  const payload = blocksToPayload(
    kind,
    (section.kind === 'block' ? section.node.children : section.nodes).map(jsonOf),
  )
  if (!TABLE_SECTION_KINDS.has(kind)) return versioned(title, kind, payload)
  // Needs the payload as first read: the one returned below has no `headers`.
  const columns = columnsOf(section, payload)
  return {
    ...versioned(title, kind, { rows: listOrEmpty(payload.rows).map(cleanRow) }),
    ...(columns && { columns }),
  }
}

/**
 * An ordinary table takes its columns from the payload's headers, a clinical one from its visible
 * columns. Undefined when the section holds no table.
 */
function columnsOf(section: NoteSegment, payload: SectionPayload): AgentSection['columns'] {
  const table = sectionTable(section)
  if (table?.kind === 'generic')
    return (payload.headers as CustomColumn[]).map(({ key, label }) => ({ key, label }))
  return table?.columns.map(({ origin, key, column }) => {
    // Custom columns get no options, nor do built-in ones that accept free text or have too long a
    // list.
    const options = origin === 'builtin' && fixedOptionsOf(column)
    return { key, label: column.label, ...(options && { options }) }
  })
}

/**
 * A keystroke replaces only the section node that it is typed in. The entries are shared: never mutate them.
 */
const contentByNode = new WeakMap<Node, SectionContent>()

/**
 * Free text is read anew each time, since a run of several nodes has no single node to cache by.
 * The key is added outside the cache: a section without its own key is "section-2" at index 2, but
 * "section-3" once another is inserted before it, with its node unchanged.
 */
export function toAgentSection(section: NoteSegment): AgentSection {
  if (section.kind === 'text') return { key: section.key, ...readContent(section) }
  if (!contentByNode.has(section.node)) contentByNode.set(section.node, readContent(section))
  return { key: section.key, ...contentByNode.get(section.node)! }
}

export const readAgentSections = (editor: Editor) => splitNoteSections(editor.state.doc).map(toAgentSection)

/** A document that is not open, as a single section. */
export const freeTextSection = (markdown: string): AgentSection => ({
  key: 'free-text-0',
  ...versioned('', 'NARRATIVE', { markdown }),
})

/**
 * Depends on the order too: swapping two sections with different content gives another version.
 */
export const noteVersion = (sections: readonly AgentSection[]) =>
  hashJson(sections.map(({ version }) => version))

/** For an error that tells the agent which sections there are. */
export const sectionNames = (sections: readonly NoteSegment[]) =>
  sections.map((section) => ({ key: section.key, display_name: sectionTitleOf(section) }))

export const suggestionSummaryOf = ({ id, sectionKey, summary }: AskAiSuggestion) => ({
  id,
  section_key: sectionKey,
  summary,
})

/**
 * Builds the error but leaves the throwing to the caller. `version` covers all `sections`, even
 * when only some are passed as stale.
 */
export const staleNoteError = (
  documentId: string,
  sections: readonly AgentSection[],
  message: string,
  staleSections = sections,
) =>
  new NoteToolError('stale', message, {
    document_id: documentId,
    version: noteVersion(sections),
    stale_sections: staleSections,
  })
