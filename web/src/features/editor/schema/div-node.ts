/*
 * Builds Tiptap node types whose HTML is a `div` recognised by its class. `divNode` supplies
 * parsing, rendering, attributes and the markdown rule, and the other two functions configure it
 * for plain text and for labelled lines. The same class is written and matched, so two node types
 * of a schema should not share one.
 */
import { mergeAttributes, Node, type Attributes, type NodeConfig } from '@tiptap/core'
import { cellText } from '@/features/note/blocks'
import { stringDataAttr } from './attributes'
import { markdownStorage, writeLabelledLine, writesNothing, type MarkdownRule } from './markdown-rules'

interface DivNodeSpec extends Partial<NodeConfig> {
  name: string
  className: string
  attributes?: Attributes
  /** Without a rule the node writes no markdown. */
  markdown?: MarkdownRule
}

/** A node type whose HTML is a `div` of one class. */
export function divNode({ className, attributes = {}, markdown = writesNothing, ...config }: DivNodeSpec) {
  // `config` is spread last, so a `parseHTML` or `renderHTML` passed in replaces the one here, as
  // in `labelledFieldNode`.
  return Node.create({
    defining: !config.atom,
    addAttributes: () => attributes,
    addStorage: markdownStorage(markdown),
    parseHTML: () => [{ tag: `div.${className}` }],
    renderHTML: ({ HTMLAttributes }) => {
      const attrs = mergeAttributes(HTMLAttributes, { class: className })
      // The 0 marks where the children go, which an atom is rendered without.
      return config.atom ? ['div', attrs] : ['div', attrs, 0]
    },
    ...config,
  })
}

/**
 * The empty `marks` forbids all formatting inside.
 */
export const plainTextNode = (name: string, className: string) =>
  divNode({ name, className, content: 'text*', marks: '' })

/** A line of rich text under a label that CSS draws from `data-label`. */
export function labelledFieldNode(name: string, className: string, labelOf: (key: string) => string) {
  return divNode({
    name,
    className,
    content: 'inline*',
    attributes: stringDataAttr('data-key-name', 'keyName', 'notes'),
    parseHTML: () => [
      {
        tag: `div.${className}`,
        // Reads the text from the inner element that `renderHTML` writes, or from the `div` itself
        // when there is none.
        contentElement: (element) => element.querySelector<HTMLElement>(`.${className}-value`) ?? element,
      },
    ],
    renderHTML: ({ node, HTMLAttributes }) => [
      'div',
      mergeAttributes(HTMLAttributes, {
        class: className,
        'data-label': labelOf(cellText(node.attrs.keyName)),
      }),
      ['div', { class: `${className}-value` }, 0],
    ],
    markdown: (state, node) => {
      // An empty field leaves out its label too.
      if (node.content.size) writeLabelledLine(state, node, labelOf(cellText(node.attrs.keyName)))
    },
  })
}
