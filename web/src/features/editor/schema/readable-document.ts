import type { JSONContent } from '@tiptap/core'
import type { Schema } from '@tiptap/pm/model'
import { hasShapeOf } from './attributes'

/**
 * The document as it can be opened, or undefined if the schema can't read it. Tiptap would turn an unreadable
 * document into an empty one, which the next save would store.
 */
export function readableDocument(json: JSONContent, schema: Schema): JSONContent | undefined {
  try {
    const repaired = withoutMisshapenAttributes(json, schema)
    const doc = schema.nodeFromJSON(repaired)
    doc.check()
    return doc.type === schema.topNodeType ? repaired : undefined
  } catch (error) {
    console.warn('[editor] The stored document does not fit the schema', error)
    return undefined
  }
}

/** An attribute that should be an array or an object, but isn't, falls back to its default. */
function withoutMisshapenAttributes(node: JSONContent, schema: Schema): JSONContent {
  const specs = schema.nodes[node.type ?? '']?.spec.attrs
  const fits = ([name, value]: [string, unknown]) => {
    const fallback: unknown = specs?.[name]?.default
    return typeof fallback !== 'object' || fallback === null || hasShapeOf(fallback, value)
  }
  return {
    ...node,
    ...(node.attrs && { attrs: Object.fromEntries(Object.entries(node.attrs).filter(fits)) }),
    ...(node.content && { content: node.content.map((child) => withoutMisshapenAttributes(child, schema)) }),
  }
}
