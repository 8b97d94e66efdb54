// The empty blocks and sections that the doctor can add to a note.

import type { JSONContent } from '@tiptap/core'
import {
  medicalHistoryScope,
  medicationTableConfig,
  newCustomColumnKey,
  referralTableConfig,
  type TableConfig,
} from '../blocks'
import { buildConfiguredTable } from './kinds/configured-table'
import { buildDiagnosisList } from './kinds/diagnosis'
import { buildFollowUpBlock } from './kinds/follow-up'
import { buildIpAdmissionBlock } from './kinds/ip-admission'
import { buildBulletList } from './kinds/list'
import { buildMedicalHistoryGroups } from './kinds/medical-history'
import { buildPlainTable } from './kinds/plain-table'
import { emptyParagraph, newSection } from './nodes'
import type { SectionKind, TableRow } from './section'
import { tableNode } from './tables'

const sectionFactory =
  (kind: SectionKind, title: string, buildBlock: (sectionKey: string) => JSONContent) =>
  (sectionKey: string, order: number) =>
    newSection({ sectionKey, order, kind, title }, buildBlock(sectionKey))

export function configuredSectionFactory(config: TableConfig, kind: SectionKind, title: string) {
  const buildEmptyTable = (sectionKey: string) => buildConfiguredTable(config, sectionKey, {})
  return { buildEmptyTable, buildEmptySection: sectionFactory(kind, title, buildEmptyTable) }
}

export const newNotesSection = sectionFactory('NARRATIVE', 'Notes', emptyParagraph)

export const emptyBulletList = () => buildBulletList({})
export const newListSection = sectionFactory('LIST', 'List', emptyBulletList)

export function emptyPlainTable(sectionKey: string): JSONContent {
  const headers = Array.from({ length: 3 }, () => ({ key: newCustomColumnKey(), label: '' }))
  return buildPlainTable(sectionKey, { headers })
}
export const newTableSection = sectionFactory('TABLE', 'Table', emptyPlainTable)

export const emptyReferralTable = (sectionKey: string) =>
  tableNode(referralTableConfig, { sectionKey, columns: [], hiddenColumns: [] }, [])
export const newReferralSection = sectionFactory('REFERRAL', 'Referral', emptyReferralTable)

export const emptyDiagnosisList = () => buildDiagnosisList({})
export const newDiagnosisSection = sectionFactory('DIAGNOSIS', 'Diagnosis', emptyDiagnosisList)

const emptyMedicalHistoryGroups = () => buildMedicalHistoryGroups({}, medicalHistoryScope.scope)
export const newMedicalHistorySection = sectionFactory(
  'PATIENT_MEDICAL_HISTORY',
  medicalHistoryScope.displayName,
  emptyMedicalHistoryGroups,
)

export const emptyFollowUpBlock = () => buildFollowUpBlock({})
export const newFollowUpSection = sectionFactory('FOLLOW_UP', 'Follow-up', emptyFollowUpBlock)

export function emptyIpAdmissionBlock(suggestedProcedures: readonly object[] = []): JSONContent {
  const block = buildIpAdmissionBlock({ recommended: true })
  return suggestedProcedures.length ? { ...block, attrs: { suggestedProcedures } } : block
}

export const newIpAdmissionSection = (
  sectionKey: string,
  order: number,
  suggestedProcedures?: readonly object[],
) =>
  newSection(
    { sectionKey, order, kind: 'IP_ADMISSION', title: 'IP Admission' },
    emptyIpAdmissionBlock(suggestedProcedures),
  )

/** Shows the required columns, and those that the suggestions fill. */
function medicationTableFor(
  sectionKey: string,
  suggestedRows: readonly TableRow[],
  attrs?: object,
): JSONContent {
  const hiddenColumns = medicationTableConfig.columns
    .filter(
      ({ key, required, alwaysHidden }) =>
        !required && (alwaysHidden || !suggestedRows.some((row) => key in row)),
    )
    .map(({ key }) => key)
  return tableNode(medicationTableConfig, { sectionKey, columns: [], hiddenColumns, ...attrs }, [])
}

export const emptyMedicationTable = (sectionKey: string) => medicationTableFor(sectionKey, [])
export const newMedicationSection = sectionFactory('MEDICATION_TABLE', 'Medications', emptyMedicationTable)

/** A section that is there only to show suggested medicines. */
export const newPrescribedMedicationsSection = (
  sectionKey: string,
  order: number,
  suggestedRows: readonly TableRow[],
) =>
  newSection(
    { sectionKey, order, kind: 'MEDICATION_TABLE', title: 'Prescribed Medications' },
    medicationTableFor(sectionKey, suggestedRows, { aiSuggestions: suggestedRows, suggestionsOnly: true }),
  )
