/*
 * Maps each kind of section to the component that draws it, turning the payload into entries,
 * fields or groups first where that component needs them. The tests run in order and the last line
 * takes the rest, so a new kind ends up in the general table unless it gets a test of its own
 * above.
 */
import { memo } from 'react'
import { historyGroups, sectionFields, tableEntries, type PrescriptionSection } from '../../fhir'
import { RecordMarkdown } from './record-markdown'
import { EntryList, FieldList, HistoryGroupList, ItemList, KeyValueList } from './section-lists'
import { ReferralTable, SectionTable } from './section-tables'

export const SectionBody = memo(function SectionBody({ section }: { section: PrescriptionSection }) {
  const { kind, payload } = section
  // A list comes in two shapes: entries with attributes, or plain items with optional leads and
  // dates.
  if (kind === 'LIST')
    return payload.entries ? <EntryList entries={payload.entries} /> : <ItemList {...payload} />
  if (kind === 'KEY_VALUE') return <KeyValueList fields={sectionFields(section)} />
  if (kind === 'FOLLOW_UP' || kind === 'IP_ADMISSION') return <FieldList fields={sectionFields(section)} />
  if (kind === 'NARRATIVE') return <RecordMarkdown markdown={payload.markdown} />
  if (kind === 'PATIENT_MEDICAL_HISTORY') return <HistoryGroupList groups={historyGroups(payload)} />
  if (kind === 'DIAGNOSIS') return <EntryList entries={tableEntries(payload, kind)} />
  // Tables with the kind passed along, since the general one serves several kinds.
  return kind === 'REFERRAL' ? <ReferralTable {...payload} /> : <SectionTable kind={kind} payload={payload} />
})
