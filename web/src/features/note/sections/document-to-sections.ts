import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { blocksToMarkdown, inlineToPlainText } from './block-markdown'
import { converterOf } from './kinds'
import { textOf } from './payload'
import type { NoteSection, SectionKind, SectionPayload, SectionStatusState } from './section'
import { holdsOnlySuggestions } from './tables'

type UnorderedSection = Omit<NoteSection, 'order'>

/**
 * Converts the editor's document to sections. Anything outside a section's main block becomes a narrative
 * section.
 */
export function documentToSections(document: JSONContent): NoteSection[] {
  const sections: UnorderedSection[] = []
  let stray: JSONContent[] = []
  for (const block of document.content ?? []) {
    if (block.type === 'sectionBlock') {
      sections.push(...narrativeOf(stray), ...sectionsOfBlock(block))
      stray = []
    } else stray.push(block)
  }
  return [...sections, ...narrativeOf(stray)].map((section, order) => ({ ...section, order }))
}

export function blocksToPayload(kind: string, children: readonly JSONContent[] = []): SectionPayload {
  const reader = converterOf(kind)?.reader
  return reader ? reader.read(kindBlockOf(kind, children)) : { markdown: blocksToMarkdown(children) }
}

/**
 * The child that holds a section's payload, at any position. Undefined for a narrative, whose payload is all
 * its children.
 */
export function kindBlockOf(kind: string, children: readonly JSONContent[] = []): JSONContent | undefined {
  return children.find(({ type = '' }) => converterOf(kind)?.reader?.nodeTypes.includes(type))
}

function sectionsOfBlock({ attrs = {}, content: children = [] }: JSONContent): UnorderedSection[] {
  const kind = textOf(attrs.kind ?? 'NARRATIVE') as SectionKind
  const content = kind === 'LIST' ? joinSplitLists(children) : children
  const section = {
    key: textOf(attrs.sectionKey) || crypto.randomUUID(),
    display_name: textOf(attrs.displayName),
    kind,
    payload: blocksToPayload(kind, content),
    status: {
      state: textOf(attrs.statusState ?? 'ready') as SectionStatusState,
      error: (attrs.statusError ?? null) as string | null,
    },
    edited_by_user: Boolean(attrs.editedByUser),
  }
  if (!converterOf(kind)?.reader) return [section]
  const ownBlock = kindBlockOf(kind, content)
  const others = narrativeOf(content.filter((child) => child !== ownBlock))
  return holdsOnlySuggestions(ownBlock) ? others : [section, ...others]
}

/** Removing an item with Backspace splits its list. What came after it is still part of the section. */
function joinSplitLists(blocks: JSONContent[]): JSONContent[] {
  const joined: JSONContent[] = []
  for (const block of blocks.filter((child) => !isEmptyParagraph(child))) {
    const last = joined.at(-1)
    if (last && last.type === block.type && /^(bullet|ordered)List$/.test(block.type ?? ''))
      joined.splice(-1, 1, { ...last, content: [...(last.content ?? []), ...(block.content ?? [])] })
    else joined.push(block)
  }
  return joined
}

function narrativeOf(blocks: JSONContent[]): UnorderedSection[] {
  const { title, rest } = splitLeadingHeading(blocks.filter((block) => !isEmptyParagraph(block)))
  const markdown = blocksToMarkdown(rest)
  if (!title && !markdown) return []
  return [
    {
      key: 'narrative',
      display_name: title || 'Additional notes',
      kind: 'NARRATIVE',
      payload: { markdown },
      status: { state: 'ready', error: null },
      edited_by_user: true,
    },
  ]
}

const isEmptyParagraph = ({ type, content }: JSONContent) =>
  type === 'paragraph' && !inlineToPlainText(content).trim()

function splitLeadingHeading(blocks: JSONContent[]) {
  const [first, ...others] = blocks
  return first?.type === 'heading'
    ? { title: inlineToPlainText(first.content).trim(), rest: others }
    : { title: '', rest: blocks }
}

/**
 * What a publish sends, without the sections' keys: a section that has none gets a new one each time. The service may
 * store a note's attributes in another order.
 */
export const comparableContent = (note: JSONContent) =>
  JSON.stringify(
    documentToSections(note).map((section) => ({ ...section, key: '' })),
    (name, value: unknown) => {
      if (name === 'ai_suggestions') return undefined
      if (!isRecord(value)) return value
      return Object.fromEntries(Object.entries(value).sort(([a], [b]) => a.localeCompare(b)))
    },
  )
