import { Extension } from '@tiptap/core'
import { ipAdmissionNodes } from './nodes'

export const ipAdmissionExtensions = [
  ...ipAdmissionNodes,
  Extension.create({ name: 'ipAdmissionKeymap', priority: 1100 }),
  Extension.create({ name: 'ipProcedureSuggestions', priority: 1200 }),
  Extension.create({ name: 'ipAdmissionDecorations' }),
  Extension.create({ name: 'ipProcedureLineSync' }),
]
