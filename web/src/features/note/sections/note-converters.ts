import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { converterOf } from './kinds'
import { emptyParagraph } from './nodes'
import { listOrEmpty, textOf } from './payload'
import type { NoteSection, SectionPayload } from './section'

interface Note {
  sections: readonly NoteSection[]
}

const EMPTY_NOTE_DOCUMENT: JSONContent = { type: 'doc', content: [emptyParagraph()] }

/** The note as the editor's document: one section block for each section. */
export function sectionsToDocument(note: Note): JSONContent {
  const content = orderedSections(note).map(sectionToBlock)
  return content.length ? { type: 'doc', content } : EMPTY_NOTE_DOCUMENT
}

export function sectionsToMarkdown(note: Note): string {
  return orderedSections(note)
    .map((section) => {
      const body = converterOf(section.kind)?.markdown(section.payload, section)
      return body ? `### ${section.display_name}\n${body}` : `### ${section.display_name}`
    })
    .join('\n\n')
    .trim()
}

export function sectionToBlock(given: NoteSection): JSONContent {
  const section = withDefaults(given)
  return {
    type: 'sectionBlock',
    attrs: {
      sectionKey: section.key,
      displayName: section.display_name,
      kind: section.kind,
      order: section.order,
      statusState: section.status?.state ?? 'pending',
      statusError: section.status?.error ?? null,
      editedByUser: Boolean(section.edited_by_user),
    },
    content: converterOf(section.kind)?.blocks(section.payload, section) ?? [emptyParagraph()],
  }
}

/** The sections in their order, each with a key, a title and a payload. One without an order comes last. */
export function orderedSections(note: Note): NoteSection[] {
  const place = ({ order }: NoteSection) => (Number.isFinite(order) ? order : Number.MAX_SAFE_INTEGER)
  return (listOrEmpty(note.sections) as NoteSection[])
    .filter((section) => isRecord(section))
    .map(withDefaults)
    .sort((a, b) => place(a) - place(b))
}

function withDefaults(section: NoteSection): NoteSection {
  // The editor treats a section without a kind as a narrative, so read its text as one
  const kind = section.kind ?? 'NARRATIVE'
  return {
    ...section,
    kind,
    key: textOf(section.key),
    display_name: textOf(section.display_name),
    payload: payloadOf(kind, section.payload),
  }
}

function payloadOf(kind: string, payload: unknown): SectionPayload {
  if (isRecord(payload)) return payload
  const key = converterOf(kind)?.mainKey
  if (!key || !payload) return {}
  return { [key]: key === 'items' || key === 'rows' ? [payload].flat() : payload }
}
