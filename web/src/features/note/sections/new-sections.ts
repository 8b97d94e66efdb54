// The empty sections that the doctor can add to a note.

import type { JSONContent } from '@tiptap/core'
import {
  examinationFindingsTableConfig,
  labInvestigationTableConfig,
  labResultTableConfig,
  medicalHistoryScope,
  medicationTableConfig,
  newCustomColumnKey,
  procedureTableConfig,
  referralTableConfig,
  vitalTableConfig,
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

/**
 * Builders receive the section key because table blocks store it in their attributes; a builder
 * that has no use for it simply ignores the argument.
 */
type BlockBuilder = (sectionKey: string) => JSONContent

/** Hides the columns that a generated table hides while they are empty. */
const emptyTable =
  (config: TableConfig): BlockBuilder =>
  (sectionKey) =>
    buildConfiguredTable(config, sectionKey, {})

/**
 * Sets no `hiddenColumns` attribute. The empty row list makes `tableNode` add one blank row.
 */
const tableWithAllColumns =
  (config: TableConfig): BlockBuilder =>
  (sectionKey) =>
    tableNode(config, { sectionKey }, [])

/** Shows the required columns, and those that the suggestions fill. */
function medicationTableFor(
  sectionKey: string,
  suggestedRows: readonly TableRow[],
  attrs?: object,
): JSONContent {
  // A required column is never hidden, even when it is marked `alwaysHidden`. The `in` test looks
  // for the key and not for a value, so a suggested row with `dosage: ''` still shows that column.
  // Without suggestions, every column that is not required is hidden.
  const hiddenColumns = medicationTableConfig.columns
    .filter(
      ({ key, required, alwaysHidden }) =>
        !required && (alwaysHidden || !suggestedRows.some((row) => key in row)),
    )
    .map(({ key }) => key)
  // The extra attributes are spread last and so win over the ones set here. Suggestions travel in
  // them and never as rows: the table itself starts with one blank row.
  return tableNode(medicationTableConfig, { sectionKey, columns: [], hiddenColumns, ...attrs }, [])
}

function emptyPlainTable(sectionKey: string): JSONContent {
  // The callback runs once for each of the three columns, so each requests a key of its own. The
  // labels are all blank and could not tell the columns apart.
  const headers = Array.from({ length: 3 }, () => ({ key: newCustomColumnKey(), label: '' }))
  return buildPlainTable(sectionKey, { headers })
}

const emptyIpAdmissionBlock = () => buildIpAdmissionBlock({ recommended: true })

/** Key-value lists come only with a generated note. */
export type AddableKind = Exclude<SectionKind, 'KEY_VALUE'>

/**
 * The `Record` type forces an entry for each addable kind, so a kind added to `SectionKind` does
 * not compile until it has a title and a builder here. Blocks are built when a section is added,
 * not when this table is created.
 */
const NEW_SECTIONS: Record<AddableKind, [title: string, buildBlock: BlockBuilder]> = {
  NARRATIVE: ['Notes', emptyParagraph],
  LIST: ['List', () => buildBulletList({})],
  TABLE: ['Table', emptyPlainTable],
  MEDICATION_TABLE: ['Medications', (sectionKey) => medicationTableFor(sectionKey, [])],
  VITAL_TABLE: ['Vitals', emptyTable(vitalTableConfig)],
  LAB_RESULTS: ['Lab Results', tableWithAllColumns(labResultTableConfig)],
  LAB_INVESTIGATIONS: ['Lab Investigations', tableWithAllColumns(labInvestigationTableConfig)],
  PROCEDURES: ['Past Procedures', emptyTable(procedureTableConfig)],
  PATIENT_MEDICAL_HISTORY: [
    medicalHistoryScope.displayName,
    () => buildMedicalHistoryGroups({}, medicalHistoryScope.scope),
  ],
  EXAMINATION_FINDINGS: ['Examination Findings', emptyTable(examinationFindingsTableConfig)],
  DIAGNOSIS: ['Diagnosis', () => buildDiagnosisList({})],
  FOLLOW_UP: ['Follow-up', () => buildFollowUpBlock({})],
  IP_ADMISSION: ['IP Admission', emptyIpAdmissionBlock],
  REFERRAL: ['Referral', tableWithAllColumns(referralTableConfig)],
}

/**
 * Passing another `buildBlock` replaces only the content; kind and title still come from the table
 * above.
 */
export const newSectionOf =
  (kind: AddableKind, buildBlock = NEW_SECTIONS[kind][1]) =>
  (sectionKey: string, order: number) =>
    newSection({ sectionKey, order, kind, title: NEW_SECTIONS[kind][0] }, buildBlock(sectionKey))

/**
 * With suggestions, the spread replaces the block's `attrs` as a whole and does not merge into
 * them. With an empty list the condition is `false`, which spreads to nothing, so the block stays
 * as it was built.
 */
export const newIpAdmissionSection = (
  sectionKey: string,
  order: number,
  suggestedProcedures: readonly object[],
) =>
  newSectionOf('IP_ADMISSION', () => ({
    ...emptyIpAdmissionBlock(),
    ...(suggestedProcedures.length > 0 && { attrs: { suggestedProcedures } }),
  }))(sectionKey, order)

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
