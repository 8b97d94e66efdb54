/*
 * Maps each section kind to the functions that turn its payload into editor blocks and Markdown,
 * and its block back into a payload. Callers get the entry from converterOf and must handle an
 * unknown kind. Kinds based on a configured table share the table factory and replace only the
 * steps that differ. A reader also names the node types it accepts, but these are not unique to a
 * kind, so the kind has to be known before a block is read.
 */
import type { JSONContent } from '@tiptap/core'
import {
  examinationFindingsTableConfig,
  labInvestigationTableConfig,
  labResultTableConfig,
  medicationTableConfig,
  plainTableConfig,
  procedureTableConfig,
  referralTableConfig,
  vitalTableConfig,
  type TableConfig,
} from '../../blocks'
import type { NoteSection, SectionKind, SectionPayload, TablePayload } from '../section'
import { tablePayloadMarkdown } from '../tables'
import { buildConfiguredTable, readConfiguredTable } from './configured-table'
import { buildDiagnosisList, diagnosisMarkdown, readDiagnosisList } from './diagnosis'
import { buildFollowUpBlock, followUpPayloadMarkdown, readFollowUpBlock } from './follow-up'
import { buildIpAdmissionBlock, ipAdmissionPayloadMarkdown, readIpAdmissionBlock } from './ip-admission'
import { buildKvList, keyValueMarkdown } from './key-value'
import { buildBulletList, listMarkdown } from './list'
import {
  buildMedicalHistoryGroups,
  medicalHistoryMarkdown,
  medicalHistoryScopeOf,
  readMedicalHistoryGroups,
} from './medical-history'
import { buildMedicationTable, readMedicationTable } from './medication'
import { buildNarrative, narrativeMarkdown } from './narrative'
import { buildPlainTable } from './plain-table'
import { buildProcedureTable } from './procedures'
import { buildReferralTable, readReferralTable } from './referral'
import { bulletListToPayload, readKvList, tableToPayload } from './standard-blocks'
import { buildSymptomList, isSymptomList, readSymptomList } from './symptoms'
import { buildVitalTable, readVitalTable } from './vitals'

interface KindConverter {
  /** The key that a bare string or array payload is put under. */
  mainKey: 'markdown' | 'notes' | 'items' | 'rows'
  /**
   * The section comes along because some kinds need more than the payload: a list looks at it to
   * choose its block type, and a medical history to find its scope.
   */
  blocks(payload: SectionPayload, section: NoteSection): JSONContent[]
  markdown(payload: SectionPayload, section: NoteSection): string
  /** Converts the block back to a payload. A narrative has no reader: all its blocks become its markdown. */
  reader?: KindReader
}

interface KindReader {
  /** The node types that can hold the kind's payload. */
  nodeTypes: readonly string[]
  /** The doctor may have deleted the block. */
  read(block: JSONContent | undefined): SectionPayload
}

/**
 * Lets a reader that returns a table payload serve as one that returns a section payload.
 */
const reader = (
  nodeTypes: string[],
  read: (block: JSONContent | undefined) => SectionPayload | TablePayload,
): KindReader => ({
  nodeTypes,
  // The copy is shallow: the outer object is new, while nested arrays such as the rows are shared
  // with the result of the inner read.
  read: (block) => ({ ...read(block) }),
})

/**
 * Builds the converter for a kind with a table configuration. Without build or read arguments, the
 * generic functions run with the same config. PROCEDURES, for example, passes its own build but is
 * read the generic way.
 */
function table(
  config: TableConfig,
  build = (sectionKey: string, payload: SectionPayload) => buildConfiguredTable(config, sectionKey, payload),
  read = (block: JSONContent) => readConfiguredTable(config, block),
): KindConverter {
  // The inner read needs a block, so a deleted table is answered here with empty headers and rows.
  return {
    mainKey: 'rows',
    blocks: (payload, { key }) => [build(key, payload)],
    // Written straight from the payload and the configured columns, without building the block
    // first.
    markdown: (payload) => tablePayloadMarkdown(payload, config.columns),
    reader: reader([config.tableName], (block) => (block ? read(block) : { headers: [], rows: [] })),
  }
}

/**
 * The Record type makes a missing kind a compile error. TABLE spreads the factory's result and
 * then replaces its reader, so that a standard table node is accepted next to a plainTable; the
 * order of the two matters.
 */
const converters: Record<SectionKind, KindConverter> = {
  NARRATIVE: { mainKey: 'markdown', blocks: buildNarrative, markdown: narrativeMarkdown },
  LIST: {
    mainKey: 'items',
    // The section decides between symptoms and bullets only when building. The reader has no
    // section and goes by the node type instead; a deleted block takes the bullet path.
    blocks: (payload, section) => [
      isSymptomList(section) ? buildSymptomList(payload) : buildBulletList(payload),
    ],
    markdown: listMarkdown,
    reader: reader(['bulletList', 'orderedList', 'lineItemList'], (block) =>
      block?.type === 'lineItemList' ? readSymptomList(block) : bulletListToPayload(block),
    ),
  },
  KEY_VALUE: {
    mainKey: 'items',
    blocks: (payload) => [buildKvList(payload)],
    markdown: keyValueMarkdown,
    reader: reader(['kvList'], readKvList),
  },
  TABLE: {
    ...table(plainTableConfig, buildPlainTable),
    reader: reader(['plainTable', 'table'], (block) =>
      block?.type === 'plainTable' ? readConfiguredTable(plainTableConfig, block) : tableToPayload(block),
    ),
  },
  MEDICATION_TABLE: table(medicationTableConfig, buildMedicationTable, readMedicationTable),
  VITAL_TABLE: table(vitalTableConfig, buildVitalTable, readVitalTable),
  LAB_RESULTS: table(labResultTableConfig),
  LAB_INVESTIGATIONS: table(labInvestigationTableConfig),
  PROCEDURES: table(procedureTableConfig, buildProcedureTable),
  EXAMINATION_FINDINGS: table(examinationFindingsTableConfig),
  REFERRAL: table(referralTableConfig, buildReferralTable, readReferralTable),
  PATIENT_MEDICAL_HISTORY: {
    mainKey: 'rows',
    // Block and Markdown get their scope from the same function, so both group the rows under the
    // same categories.
    blocks: (payload, section) => [buildMedicalHistoryGroups(payload, medicalHistoryScopeOf(section))],
    markdown: (payload, section) => medicalHistoryMarkdown(payload, medicalHistoryScopeOf(section)),
    reader: reader(['lineItemGroups'], readMedicalHistoryGroups),
  },
  DIAGNOSIS: {
    mainKey: 'rows',
    blocks: (payload) => [buildDiagnosisList(payload)],
    markdown: diagnosisMarkdown,
    reader: reader(['lineItemList'], readDiagnosisList),
  },
  FOLLOW_UP: {
    mainKey: 'notes',
    blocks: (payload) => [buildFollowUpBlock(payload)],
    markdown: followUpPayloadMarkdown,
    reader: reader(['followUp'], readFollowUpBlock),
  },
  IP_ADMISSION: {
    mainKey: 'notes',
    blocks: (payload) => [buildIpAdmissionBlock(payload)],
    markdown: ipAdmissionPayloadMarkdown,
    reader: reader(['ipAdmission'], readIpAdmissionBlock),
  },
}

/** Undefined for a kind that this version does not know. */
export function converterOf(kind: unknown): KindConverter | undefined {
  // Checks own keys only, so that a kind such as "constructor" gives undefined and not a member
  // inherited from Object.
  return typeof kind === 'string' && Object.hasOwn(converters, kind)
    ? converters[kind as SectionKind]
    : undefined
}
