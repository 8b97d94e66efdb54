import { Extension } from '@tiptap/core'
import { lineItemNodes } from './nodes'

export const notCodifiedMarker = Extension.create({ name: 'notCodifiedMarker' })

export const lineItemExtensions = [
  ...lineItemNodes,
  Extension.create({ name: 'lineItemKeymap', priority: 1100 }),
  Extension.create({ name: 'lineItemFields', priority: 1200 }),
  Extension.create({ name: 'lineItemDecorations' }),
  Extension.create({ name: 'lineItemCodingSync' }),
  Extension.create({ name: 'lineItemCleanup' }),
]
