/*
 * Defines the schema of grouped entries: groups hold lists, a list holds items, and an item is a
 * name followed by any number of key and value pairs. Groups, lists and items are drawn by React
 * node views in the editor, while the list also has its own `renderHTML` and `parseHTML` because
 * its label is markup outside the content.
 */
import { mergeAttributes } from '@tiptap/core'
import { categoryOf, cellText } from '@/features/note/blocks'
import { lineItemListMarkdown } from '@/features/note/sections'
import { reactNodeView } from '../../node-views/react-node-view'
import { jsonArrayDataAttr, jsonDataAttr, stringDataAttr } from '../../schema/attributes'
import { divNode, plainTextNode } from '../../schema/div-node'
import { writesChildren, writesText } from '../../schema/markdown-rules'
import { LINE_ITEM_CONTROLS, LineItemGroupsView, LineItemListView, LineItemView } from './views'

const viewOptions = { ownsEventsIn: LINE_ITEM_CONTROLS }
const headersAttribute = jsonArrayDataAttr('headers', 'data-headers')

/**
 * The `content` expressions refer to other nodes by name, so renaming a node means changing the
 * expressions that mention it too.
 */
export const lineItemNodes = [
  divNode({
    name: 'lineItemGroups',
    className: 'line-item-groups',
    group: 'block',
    content: 'lineItemList*',
    isolating: true,
    attributes: { ...stringDataAttr('data-scope', 'scope'), ...headersAttribute },
    markdown: writesChildren,
    addNodeView: reactNodeView(LineItemGroupsView, viewOptions),
  }),
  divNode({
    name: 'lineItemList',
    className: 'line-item-category',
    group: 'block',
    content: 'lineItem*',
    isolating: true,
    attributes: { ...stringDataAttr('data-category', 'categoryKey'), ...headersAttribute },
    parseHTML: () => [
      {
        tag: 'div.line-item-category',
        // Items sit in the inner element, next to the label. Parsing from there keeps the label's
        // text out of the document; markup without the inner element is read from the outer one.
        contentElement: (element) => element.querySelector<HTMLElement>('.line-item-entries') ?? element,
      },
    ],
    renderHTML: ({ node, HTMLAttributes }) => {
      // The label and flags come from the category key and are not stored in the node.
      const { label, free, unlabeled } = categoryOf(cellText(node.attrs.categoryKey))
      // ProseMirror requires the content hole `0` to be the only child of its parent, hence the
      // separate `div` for the entries beside the label.
      return [
        'div',
        mergeAttributes(HTMLAttributes, {
          class: 'line-item-category',
          ...(free && { 'data-free': '' }),
          ...(unlabeled && { 'data-unlabeled': '' }),
        }),
        ...(unlabeled ? [] : [['div', { class: 'line-item-category-label' }, label]]),
        ['div', { class: 'line-item-entries' }, 0],
      ]
    },
    markdown: writesText(lineItemListMarkdown),
    addNodeView: reactNodeView(LineItemListView, viewOptions),
  }),
  divNode({
    name: 'lineItem',
    className: 'line-item',
    content: 'lineItemName lineItemAttribute*',
    attributes: {
      ...stringDataAttr('data-code-id', 'codeId', '', { omitEmpty: true }),
      ...stringDataAttr('data-coded-name', 'codedName', '', { omitEmpty: true }),
      ...jsonDataAttr('data-code', 'code', null, { omitEmpty: true }),
      ...jsonArrayDataAttr('subLabelOptions', 'data-sub-label-options'),
    },
    addNodeView: reactNodeView(LineItemView, viewOptions),
  }),
  plainTextNode('lineItemName', 'line-item-name'),
  divNode({
    name: 'lineItemAttribute',
    className: 'line-item-attribute',
    content: 'lineItemAttrKey lineItemAttrValue',
  }),
  plainTextNode('lineItemAttrKey', 'line-item-attr-key'),
  plainTextNode('lineItemAttrValue', 'line-item-attr-value'),
]
