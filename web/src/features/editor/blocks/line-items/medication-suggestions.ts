/*
 * Keeps the `aiSuggestions` of the note's medication table in step with its coded diagnoses. When
 * a coded diagnosis disappears, the old suggestions are cleared in the same transaction, and a
 * microtask then asks for new ones. The request takes the diagnosis ids, waits for the reply and
 * for the pointer to rest, and reads the editor state again before it writes, as the document may
 * have changed during the waits. One abort controller per editor lets a newer request replace an
 * older one.
 */
import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { pointerRest } from '@/core/input'
import {
  dedupeMedications,
  lineItemCategoryKeys,
  listOrEmpty,
  medicationTableConfig as config,
} from '@/features/note/blocks'
import { suggestFromMemory } from '@/features/note/catalogue'
import { newPrescribedMedicationsSection } from '@/features/note/sections'
import { codedDiagnosisIds, codedDiagnosisNames, medicationTableOf } from '../../editing/document-queries'
import { deleteNodeOrSection } from '../../editing/transactions'
import { isSuggestionsOnly } from '../table/table-actions'

/**
 * The latest request of each editor. Weak keys let an editor that is no longer used be collected
 * together with its entry.
 */
const requests = new WeakMap<Editor, AbortController>()

/** After the last top-level block that lists diagnoses, else at the end. */
function positionAfterDiagnoses(doc: Node): number {
  let position = doc.content.size
  doc.descendants(({ type, attrs, isTextblock }, pos) => {
    // `pos + 1` lies inside the list, so `after(1)` is the position behind its top-level ancestor,
    // however deep the list sits. Later matches overwrite earlier ones, so the last list decides.
    if (type.name === 'lineItemList' && attrs.categoryKey === lineItemCategoryKeys.diagnosis)
      position = doc.resolve(pos + 1).after(1)
    return !isTextblock
  })
  return position
}

function setSuggestions(
  tr: Transaction,
  { position, node }: { position: number; node: Node },
  suggestions: unknown[],
) {
  if (!suggestions.length && isSuggestionsOnly(config, node)) deleteNodeOrSection(tr, position)
  else tr.setNodeAttribute(position, 'aiSuggestions', suggestions)
}

/** Withdraws the suggested medicines if a diagnosis that they may be for was replaced or removed. */
export function withdrawStaleMedications(tr: Transaction, before: Node, editor: Editor): void {
  const table = medicationTableOf(tr.doc, config)
  const suggestions = listOrEmpty(table?.node.attrs.aiSuggestions)
  // Compared by identity: if the transaction itself wrote another list, that list is left alone.
  const isUnchanged = suggestions === medicationTableOf(before, config)?.node.attrs.aiSuggestions
  if (!table || !suggestions.length || !isUnchanged) return
  const remaining = codedDiagnosisNames(tr.doc)
  if (codedDiagnosisNames(before).every((name) => remaining.includes(name))) return
  setSuggestions(tr, table, [])
  // Once the transaction is applied: there may be other diagnoses
  queueMicrotask(() => void suggestMedicationsForDiagnoses(editor))
}

/** Offers the medicines that the doctor usually prescribes for the note's coded diagnoses. */
export async function suggestMedicationsForDiagnoses(editor: Editor): Promise<void> {
  // Aborting comes before the early return, so removing the last coded diagnosis also cancels a
  // request that is still under way.
  requests.get(editor)?.abort()
  const diagnosisIds = editor.isDestroyed ? [] : codedDiagnosisIds(editor.state.doc)
  if (!config.memorySuggestions || !diagnosisIds.length) return
  const request = new AbortController()
  requests.set(editor, request)
  const reply = await suggestFromMemory({
    conceptType: 'medication',
    diagnosisIds,
    contextIds: medicationTableOf(editor.state.doc, config)?.medicationIds,
    signal: request.signal,
  })
  await pointerRest()
  // Checked after both waits, since a newer call can abort this request during either of them.
  if (request.signal.aborted || !reply.ok || reply.status_code !== 200 || editor.isDestroyed) return

  const { tr, doc, schema } = editor.state
  // The diagnosis was edited in the meantime
  if (String(codedDiagnosisIds(doc)) !== String(diagnosisIds)) return suggestMedicationsForDiagnoses(editor)
  const table = medicationTableOf(doc, config)
  const suggestions = dedupeMedications(reply.data.medications, table?.node.children ?? [])
  if (!table) {
    if (!suggestions.length) return
    const section = newPrescribedMedicationsSection(crypto.randomUUID(), doc.childCount, suggestions)
    tr.insert(positionAfterDiagnoses(doc), schema.nodeFromJSON(section))
  } else setSuggestions(tr, table, suggestions)
  editor.view.dispatch(closeHistory(tr))
}
