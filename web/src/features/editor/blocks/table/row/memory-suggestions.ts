/*
 * Asks for suggestions after a medicine is chosen and writes the reply to the row and its table in
 * one transaction. The row is looked up before the request and again after it, since the document
 * can change during the wait.
 */
import { closeHistory } from '@tiptap/pm/history'
import { pointerRest } from '@/core/input'
import { cellText, dedupeMedications, listOrEmpty, suggestedValuesOf } from '@/features/note/blocks'
import { suggestFromMemory } from '@/features/note/catalogue'
import { codedDiagnosisIds } from '../../../editing/document-queries'
import { findViewNode, mergeAttrs } from '../../shared/view-node'
import type { TablePlace } from '../table-actions'
import { findRowTable } from './use-row-table'

function findRowTableContext(place: TablePlace) {
  const row = findViewNode(place)
  const table = findRowTable(place)
  if (!row || !table) return undefined
  // The other rows are told apart by node identity, and those with a blank id are left out.
  const contextIds = table.node.children
    .filter((other) => other !== row.node)
    .flatMap((other) => cellText(other.attrs.medication_id).trim() || [])
  return { row, table, contextIds }
}

/**
 * Offers the doctor's usual dosing of the medicine just chosen in this row, and what they usually prescribe
 * with it.
 */
export async function requestMemorySuggestions(
  place: TablePlace,
  id: string,
  signal: AbortSignal,
): Promise<void> {
  const { editor, config } = place
  const asked = findRowTableContext(place)
  if (!id || !asked) return
  const reply = await suggestFromMemory({
    conceptType: 'medication',
    id,
    contextIds: asked.contextIds,
    diagnosisIds: codedDiagnosisIds(editor.state.doc),
    signal,
  })
  await pointerRest()
  // Positions and attributes for the write must come from this second lookup. The reply is dropped
  // if the row is gone or now holds another medicine.
  const now = findRowTableContext(place)
  if (signal.aborted || !reply.ok || reply.status_code !== 200 || now?.row.node.attrs.medication_id !== id)
    return

  const { tr } = editor.state
  const values = suggestedValuesOf(config, reply.data.sig)
  if (Object.keys(values).length)
    mergeAttrs(tr, now.row, { suggested_values: values, handled_suggestions: [] })
  const medications = dedupeMedications(reply.data.medications, now.table.node.children)
  // An empty list is written too if the table still has older suggestions, so that they go away.
  if (medications.length || listOrEmpty(now.table.node.attrs.aiSuggestions).length)
    tr.setNodeAttribute(now.table.pos, 'aiSuggestions', medications)
  // Closing the history group makes the suggestions an undo step apart from the edit before them.
  if (tr.docChanged) editor.view.dispatch(closeHistory(tr))
}
