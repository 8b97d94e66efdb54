import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import {
  dedupeMedications,
  lineItemCategoryKeys,
  medicationTableConfig as config,
} from '@/features/note/blocks'
import { suggestFromMemory } from '@/features/note/catalogue'
import { newPrescribedMedicationsSection } from '@/features/note/sections'
import { codedDiagnosisIds, medicationTableOf } from '../../editing/document-queries'
import { deleteNodeOrSection } from '../../editing/transactions'
import { isSuggestionsOnly } from '../table/table-actions'

const requests = new WeakMap<Editor, AbortController>()

/** After the last top-level block that lists diagnoses, else at the end. */
function positionAfterDiagnoses(doc: Node): number {
  let position = doc.content.size
  doc.descendants(({ type, attrs, isTextblock }, pos) => {
    if (type.name === 'lineItemList' && attrs.categoryKey === lineItemCategoryKeys.diagnosis)
      position = doc.resolve(pos + 1).after(1)
    return !isTextblock
  })
  return position
}

/** Offers the medicines that the doctor usually prescribes for the note's coded diagnoses. */
export async function suggestMedicationsForDiagnoses(editor: Editor): Promise<void> {
  const diagnosisIds = codedDiagnosisIds(editor.state.doc)
  if (!config.memorySuggestions || !diagnosisIds.length) return
  requests.get(editor)?.abort()
  const request = new AbortController()
  requests.set(editor, request)
  const reply = await suggestFromMemory({
    conceptType: 'medication',
    diagnosisIds,
    contextIds: medicationTableOf(editor.state.doc, config)?.medicationIds,
    signal: request.signal,
  })
  if (request.signal.aborted || !reply.ok || reply.status_code !== 200 || editor.isDestroyed) return

  const { tr, doc, schema } = editor.state
  const table = medicationTableOf(doc, config)
  const suggestions = dedupeMedications(reply.data.medications, table?.medicationIds ?? [])
  if (!table) {
    if (!suggestions.length) return
    const section = newPrescribedMedicationsSection(crypto.randomUUID(), doc.childCount, suggestions)
    tr.insert(positionAfterDiagnoses(doc), schema.nodeFromJSON(section))
  } else if (!suggestions.length && isSuggestionsOnly(config, doc.nodeAt(table.position)!))
    deleteNodeOrSection(tr, table.position)
  else tr.setNodeAttribute(table.position, 'aiSuggestions', suggestions)
  editor.view.dispatch(closeHistory(tr))
}
