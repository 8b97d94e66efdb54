import type { JSONContent } from '@tiptap/core'
import type { SectionKind } from './section'

export function emptyParagraph(): JSONContent {
  return { type: 'paragraph' }
}

/** A node with text content. The editor rejects a document that contains an empty text node. */
export function textBlock(type: string, text: string, attrs?: JSONContent['attrs']): JSONContent {
  return inlineBlock(type, text ? [{ type: 'text', text }] : [], attrs)
}

export function inlineBlock(type: string, content: JSONContent[], attrs?: JSONContent['attrs']): JSONContent {
  return { type, ...(attrs && { attrs }), ...(content.length > 0 && { content }) }
}

/** `{ [name]: value }`, or nothing for an empty list or object: the attribute then keeps its default. */
export function unlessEmpty(name: string, value: object): Record<string, object> {
  return Object.keys(value).length ? { [name]: value } : {}
}

export function childrenOf(node: JSONContent | undefined, type: string): JSONContent[] {
  return node?.content?.filter((child) => child.type === type) ?? []
}

/** The trimmed text of a node that holds inline content, with its line breaks. */
export function nodeText(node: JSONContent | undefined): string {
  return (node?.content ?? [])
    .map((child) => (child.type === 'hardBreak' ? '\n' : (child.text ?? '')))
    .join('')
    .trim()
}

/** A section that was made in the editor. */
export function newSection(
  { sectionKey, order, kind, title }: { sectionKey: string; order: number; kind: SectionKind; title: string },
  block: JSONContent,
): JSONContent {
  return {
    type: 'sectionBlock',
    attrs: {
      sectionKey,
      kind,
      displayName: title,
      order,
      statusState: 'ready',
      statusError: null,
      editedByUser: true,
    },
    content: [block],
  }
}
