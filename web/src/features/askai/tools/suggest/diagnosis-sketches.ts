// A rewritten diagnosis list is compared with the current one, so that the doctor decides on each diagnosis
// separately.

import type { Node } from '@tiptap/pm/model'
import { canonicalJson } from '@common/canonical-json.ts'
import { normaliseLineItemCoding } from '@/features/note/blocks'
import {
  blocksToPayload,
  diagnosisItemToLineItem,
  diagnosisRowToItem,
  readTablePayload,
  type DiagnosisItem,
  type SectionPayload,
  type TableHeader,
} from '@/features/note/sections'
import type { Range } from '../../suggestions'
import { notSuggestableError } from '../compile/ops'
import {
  childrenOf,
  jsonOf,
  payloadBlockOf,
  rangeOf,
  type NoteSegment,
  type PlacedNode,
} from '../model/segments'
import { contentGuard, nodeGuard, type SuggestionSketch } from './sketch'
import { isLineItemEmpty, lineItemAttributes, lineItemNameText, sectionLabel } from './texts'

interface Existing extends PlacedNode {
  /** As the agent read it. */
  item: DiagnosisItem
}

const NO_CODES = { diagnosis_id: '', icd10_code: '', icd10_name: '', hidden_fields: {} }

export function diagnosisSuggestions(
  section: NoteSegment,
  payload: SectionPayload,
  index: number,
): SuggestionSketch[] {
  const list = payloadBlockOf(section)
  if (!list) throw notSuggestableError(index, 'Rewriting this diagnosis section')
  const { headers, rows } = readTablePayload({ headers: list.node.attrs.headers, ...payload }, 'diagnosis')
  const wanted = rows.map((row) => diagnosisRowToItem(row, headers))
  const existing = existingItems(list, headers)
  const partners = pairUp(wanted, existing, index)

  const sectionName = sectionLabel(section)
  const sketch = (range: Range, nodes: Node[]) => ({
    index,
    sectionKey: section.key,
    edits: [{ ...range, index, kind: 'blocks' as const, nodes }],
    guard: contentGuard(range),
  })
  const end = existing.length ? rangeOf(existing.at(-1)!).to : list.pos + 1
  // When paired by position, a diagnosis that has only moved is paired with a different one
  const namesakes = wanted.map(({ name }, at) =>
    [partners[at], ...existing].find((entry) => entry?.item.name === name),
  )

  const changes = wanted.flatMap((given, at): SuggestionSketch[] => {
    const [partner, namesake] = [partners[at], namesakes[at]]
    const item = withCodesOf(namesake?.item, given)
    if (partner && canonicalJson(item) === canonicalJson(partner.item)) return []
    const { subLabelOptions } = normaliseLineItemCoding((namesake ?? partner)?.node.attrs ?? {})
    const node = list.node.type.schema.nodeFromJSON(diagnosisItemToLineItem(item, subLabelOptions, headers))
    if (partner) return [{ ...sketch(rangeOf(partner), [node]), kind: 'diagnosis' }]
    const from = partners.slice(at).find(Boolean)?.pos ?? end
    const addition = sketch({ from, to: from }, [node])
    return [{ ...addition, kind: 'addition', guard: nodeGuard(list.pos), addedName: item.name }]
  })
  const removals = existing
    .filter((entry) => !partners.includes(entry))
    .map((entry): SuggestionSketch => {
      const texts = { before: lineItemNameText(entry.node), context: lineItemAttributes(entry.node) }
      const view = { ...texts, after: `Remove from ${sectionName}`, sectionName }
      return { ...sketch(rangeOf(entry), []), kind: 'removal', view }
    })
  const all = [...changes, ...removals]
  if (!namesakes.some((namesake, at) => namesake && namesake !== partners[at])) return all
  // Were they accepted one by one, the list could hold a moved diagnosis twice, and another no longer
  return [{ ...sketch(rangeOf(list), []), kind: 'narrative', edits: all.flatMap(({ edits }) => edits) }]
}

function existingItems(list: PlacedNode, headers: TableHeader[]): Existing[] {
  const { rows } = readTablePayload(blocksToPayload('DIAGNOSIS', [jsonOf(list.node)]))
  return childrenOf(list)
    .filter(({ node }) => !isLineItemEmpty(node))
    .map((entry, at) => ({ ...entry, item: diagnosisRowToItem(rows[at] ?? {}, headers) }))
}

/** The existing diagnosis that each requested one corresponds to. A new one has none. */
function pairUp(wanted: DiagnosisItem[], existing: Existing[], index: number): (Existing | undefined)[] {
  const unpaired = new Set(existing)
  const byIdentity = wanted.map(({ name, diagnosis_id }) => {
    const partner = [...unpaired].find(
      ({ item }) =>
        (diagnosis_id && item.diagnosis_id === diagnosis_id) ||
        item.name.toLowerCase() === name.toLowerCase(),
    )
    if (partner) unpaired.delete(partner)
    return partner
  })
  if (wanted.length < existing.length) {
    if (byIdentity.every(Boolean)) return byIdentity
    throw notSuggestableError(index, 'Removing a diagnosis and renaming another in the same edit')
  }
  // When paired by position, a diagnosis added at the top would rename all those below it
  const onlyAdds =
    byIdentity.filter(Boolean).every((partner, at) => partner === existing[at]) && !unpaired.size
  return onlyAdds ? byIdentity : wanted.map((_, at) => existing[at])
}

/** The agent cannot look codes up. A diagnosis keeps those that it has for as long as it keeps its name. */
function withCodesOf(
  partner: DiagnosisItem | undefined,
  { name, attributes, diagnosis_id }: DiagnosisItem,
): DiagnosisItem {
  const isSame = partner?.name === name && (!diagnosis_id || diagnosis_id === partner.diagnosis_id)
  return { ...(isSame ? partner : NO_CODES), name, attributes }
}
