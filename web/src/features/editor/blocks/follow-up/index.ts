import { Extension } from '@tiptap/core'
import { followUpNodes } from './nodes'

export const followUpExtensions = [
  ...followUpNodes,
  Extension.create({ name: 'followUpKeymap', priority: 1100 }),
  Extension.create({ name: 'followUpSuggestions', priority: 1200 }),
  Extension.create({ name: 'followUpDecorations' }),
  Extension.create({ name: 'followUpDateSync' }),
]
