/*
 * Declares the node for one section of the note, a wrapper around one or more blocks whose title,
 * kind, order and status are attributes. In HTML these become data attributes on a `section`
 * element; in markdown only the title is written, as a third-level heading above the content. In
 * the editor, `SectionBlockView` draws the header.
 */
import { mergeAttributes, Node, type JSONContent } from '@tiptap/core'
import { cellText, type NodeAttrs } from '@/features/note/blocks'
import { holdsOnlySuggestions } from '@/features/note/sections'
import { reactNodeView } from '../../node-views/react-node-view'
import { flagDataAttr, stringDataAttr } from '../../schema/attributes'
import { markdownStorage } from '../../schema/markdown-rules'
import { SectionBlockView } from './section-block-view'
import { findAddColumnTable, findConflictRows, isSectionEmpty } from './section-content'
import { backspaceIntoTitle, stopAtBlockEdge, topLevelSections } from './section-editing'

export const sectionBlock = Node.create({
  name: 'sectionBlock',
  group: 'block',
  content: 'block+',
  defining: true,
  isolating: true,

  addAttributes: () => ({
    ...stringDataAttr('data-section-key', 'sectionKey'),
    ...stringDataAttr('data-kind', 'kind', 'NARRATIVE'),
    ...stringDataAttr('data-display-name', 'displayName'),
    order: {
      default: 0,
      // A missing or non-numeric attribute ends up as 0.
      parseHTML: (element) => Number(element.getAttribute('data-order')) || 0,
      renderHTML: ({ order }: NodeAttrs) => ({ 'data-order': cellText(order ?? 0) }),
    },
    ...stringDataAttr('data-status', 'statusState', 'pending'),
    ...stringDataAttr('data-status-error', 'statusError', null, { omitEmpty: true }),
    ...flagDataAttr('data-edited', 'editedByUser'),
  }),

  parseHTML: () => [{ tag: 'section.scribe-section' }],
  renderHTML: ({ HTMLAttributes }) => [
    'section',
    mergeAttributes(HTMLAttributes, { class: 'scribe-section' }),
    0,
  ],

  addStorage: markdownStorage((state, node) => {
    // A section whose single child is a table with nothing but suggestions is left out, title
    // included, so medicines that were merely offered do not reach the markdown. The flag is
    // tested first, which avoids serializing other tables.
    const { firstChild: table } = node
    if (
      node.childCount === 1 &&
      table?.attrs.suggestionsOnly &&
      holdsOnlySuggestions(table.toJSON() as JSONContent)
    )
      return
    const title = cellText(node.attrs.displayName)
    if (title.trim()) {
      state.write(`### ${title}`)
      state.closeBlock(node)
    }
    state.renderContent(node)
  }),

  addKeyboardShortcuts: () => ({
    // `stopAtBlockEdge` gets its turn only if `backspaceIntoTitle` did not handle the key.
    Backspace: ({ editor }) => backspaceIntoTitle(editor) || stopAtBlockEdge(editor, -1),
    Delete: ({ editor }) => stopAtBlockEdge(editor, 1),
  }),
  addProseMirrorPlugins: () => [topLevelSections()],
  addNodeView: reactNodeView(SectionBlockView, {
    ownsEventsIn: '.scribe-section > header',
    // These are the facts that the header takes from the content. Keep them in step with what
    // `SectionBlockView` reads from there.
    contentDeps: (node) => [
      findAddColumnTable(node)?.node.attrs,
      findConflictRows(node).length,
      isSectionEmpty(node),
    ],
  }),
})
