import type { Editor, JSONContent } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import { newIpAdmissionSection, newSectionOf } from '@/features/note/sections'
import { collectTableProcedures } from '../blocks/ip-admission'
import { addEntry } from '../blocks/line-items'
import { FIELDS, focusFieldOf } from '../blocks/shared/form-block'
import { insertAnchorPosition } from '../editing/insert-anchor'
import { selectNodeText, userEdit } from '../editing/transactions'

type SectionBuilder = (sectionKey: string, order: number, doc: Node) => JSONContent

/** After the top-level block that the doctor is working in, or in place of an empty paragraph. */
function targetRange(editor: Editor): [from: number, to: number] {
  const { doc, selection } = editor.state
  const $pos = doc.resolve(insertAnchorPosition(editor) ?? selection.from)
  if (!$pos.depth) return [$pos.pos, $pos.pos]
  const block = $pos.node(1)
  const isEmptyParagraph = block.type.name === 'paragraph' && !block.content.size
  return [isEmptyParagraph ? $pos.before(1) : $pos.after(1), $pos.after(1)]
}

/** Puts the caret in the section's first text. False for a table or vitals, which have fields instead. */
function placeCaret(tr: Transaction, sectionPos: number, section: Node): boolean {
  let placed = false
  section.descendants((node, offset) => {
    if (placed) return false
    placed = node.isTextblock || node.type.name === 'lineItemList'
    if (placed) (node.isTextblock ? selectNodeText : addEntry)(tr, sectionPos + 1 + offset)
    return !placed
  })
  if (!placed) tr.setSelection(Selection.findFrom(tr.doc.resolve(tr.doc.content.size), -1, true)!)
  return placed
}

/** It may have moved up since it was inserted: a blank detail above it is removed once the caret has left it. */
function positionOfSection(doc: Node, { attrs }: Node): number {
  let pos = 0
  doc.forEach((node, offset) => {
    if (node.attrs.sectionKey === attrs.sectionKey) pos = offset
  })
  return pos
}

const insertSection = (nodeType: string, build: SectionBuilder) => (editor: Editor) => {
  const { schema, doc, tr } = editor.state
  if (!schema.nodes[nodeType]) return
  const json = build(crypto.randomUUID(), doc.childCount, doc)
  if (!schema.nodes.sectionBlock) return void editor.chain().focus().insertContent(json.content!).run()

  const section = schema.nodeFromJSON(json)
  const [from, to] = targetRange(editor)
  tr.replaceWith(from, to, section)
  if (!tr.doc.lastChild!.isTextblock) tr.insert(tr.doc.content.size, schema.node('paragraph'))
  const hasText = placeCaret(tr, from, section)
  editor.view.dispatch(closeHistory(tr).setMeta(userEdit, true))
  // So that what is typed next is undone separately
  editor.view.dispatch(closeHistory(editor.state.tr))
  editor.view.focus()
  const pos = positionOfSection(editor.state.doc, section)
  // A blank vital starts with its name, which is a button
  if (!hasText) focusFieldOf(editor, pos + 1, `.vital-row button, ${FIELDS}`)
  const element = editor.view.nodeDOM(pos)
  if (element instanceof Element)
    requestAnimationFrame(() => element.scrollIntoView({ block: 'center', behavior: 'smooth' }))
}

function insertTable(editor: Editor): void {
  if (editor.schema.nodes.plainTable) insertSection('plainTable', newSectionOf('TABLE'))(editor)
  else editor.chain().focus().insertTable({ rows: 3, cols: 3, withHeaderRow: true }).run()
}

/** By command name. Each adds a new, empty section and puts the doctor in its first field. */
export const sectionInsertCommands = {
  table: insertTable,
  listSection: insertSection('bulletList', newSectionOf('LIST')),
  narrativeSection: insertSection('paragraph', newSectionOf('NARRATIVE')),
  vitalTable: insertSection('vitalTable', newSectionOf('VITAL_TABLE')),
  medicalHistorySection: insertSection('lineItemGroups', newSectionOf('PATIENT_MEDICAL_HISTORY')),
  procedureTable: insertSection('procedureTable', newSectionOf('PROCEDURES')),
  diagnosisSection: insertSection('lineItemList', newSectionOf('DIAGNOSIS')),
  medicationTable: insertSection('medicationTable', newSectionOf('MEDICATION_TABLE')),
  labResultTable: insertSection('labResultTable', newSectionOf('LAB_RESULTS')),
  labInvestigationTable: insertSection('labInvestigationTable', newSectionOf('LAB_INVESTIGATIONS')),
  examinationFindingsTable: insertSection('examinationFindingsTable', newSectionOf('EXAMINATION_FINDINGS')),
  followUpSection: insertSection('followUp', newSectionOf('FOLLOW_UP')),
  ipAdmissionSection: insertSection('ipAdmission', (sectionKey, order, doc) =>
    newIpAdmissionSection(sectionKey, order, collectTableProcedures(doc)),
  ),
  referralTable: insertSection('referralTable', newSectionOf('REFERRAL')),
}
