import type { JSONContent } from '@tiptap/core'
import {
  examinationFindingsTableConfig,
  labInvestigationTableConfig,
  labResultTableConfig,
  medicationTableConfig,
  plainTableConfig,
  procedureTableConfig,
  referralTableConfig,
  type TableConfig,
} from '../../blocks'
import type { NoteSection, SectionKind, SectionPayload } from '../section'
import { tablePayloadMarkdown } from '../tables'
import { buildConfiguredTable } from './configured-table'
import { buildDiagnosisList, diagnosisMarkdown } from './diagnosis'
import { buildFollowUpBlock, followUpPayloadMarkdown } from './follow-up'
import { buildIpAdmissionBlock, ipAdmissionPayloadMarkdown } from './ip-admission'
import { buildKvList, keyValueMarkdown } from './key-value'
import { buildBulletList, listMarkdown } from './list'
import { buildMedicalHistoryGroups, medicalHistoryMarkdown, medicalHistoryScopeOf } from './medical-history'
import { buildMedicationTable } from './medication'
import { buildNarrative, narrativeMarkdown } from './narrative'
import { buildPlainTable } from './plain-table'
import { buildProcedureTable } from './procedures'
import { buildReferralTable } from './referral'
import { buildSymptomList, isSymptomList } from './symptoms'
import { buildVitalTable, VITAL_COLUMNS } from './vitals'

interface KindConverter {
  /** Where a payload goes that came as a bare text or list. */
  mainKey: 'markdown' | 'notes' | 'items' | 'rows'
  blocks(payload: SectionPayload, section: NoteSection): JSONContent[]
  markdown(payload: SectionPayload, section: NoteSection): string
}

function table(
  { columns }: { columns: TableConfig['columns'] | typeof VITAL_COLUMNS },
  build: (sectionKey: string, payload: SectionPayload) => JSONContent,
): KindConverter {
  return {
    mainKey: 'rows',
    blocks: (payload, { key }) => [build(key, payload)],
    markdown: (payload) => tablePayloadMarkdown(payload, columns),
  }
}

const configuredTable = (config: TableConfig) =>
  table(config, (sectionKey, payload) => buildConfiguredTable(config, sectionKey, payload))

const converters: Record<SectionKind, KindConverter> = {
  NARRATIVE: { mainKey: 'markdown', blocks: buildNarrative, markdown: narrativeMarkdown },
  LIST: {
    mainKey: 'items',
    blocks: (payload, section) => [
      isSymptomList(section) ? buildSymptomList(payload) : buildBulletList(payload),
    ],
    markdown: listMarkdown,
  },
  KEY_VALUE: { mainKey: 'items', blocks: (payload) => [buildKvList(payload)], markdown: keyValueMarkdown },
  TABLE: table(plainTableConfig, buildPlainTable),
  MEDICATION_TABLE: table(medicationTableConfig, buildMedicationTable),
  VITAL_TABLE: table({ columns: VITAL_COLUMNS }, buildVitalTable),
  LAB_RESULTS: configuredTable(labResultTableConfig),
  LAB_INVESTIGATIONS: configuredTable(labInvestigationTableConfig),
  PROCEDURES: table(procedureTableConfig, buildProcedureTable),
  EXAMINATION_FINDINGS: configuredTable(examinationFindingsTableConfig),
  REFERRAL: table(referralTableConfig, buildReferralTable),
  PATIENT_MEDICAL_HISTORY: {
    mainKey: 'rows',
    blocks: (payload, section) => [buildMedicalHistoryGroups(payload, medicalHistoryScopeOf(section))],
    markdown: (payload, section) => medicalHistoryMarkdown(payload, medicalHistoryScopeOf(section)),
  },
  DIAGNOSIS: {
    mainKey: 'rows',
    blocks: (payload) => [buildDiagnosisList(payload)],
    markdown: diagnosisMarkdown,
  },
  FOLLOW_UP: {
    mainKey: 'notes',
    blocks: (payload) => [buildFollowUpBlock(payload)],
    markdown: followUpPayloadMarkdown,
  },
  IP_ADMISSION: {
    mainKey: 'notes',
    blocks: (payload) => [buildIpAdmissionBlock(payload)],
    markdown: ipAdmissionPayloadMarkdown,
  },
}

/** Nothing for a kind that this version does not know. */
export function converterOf(kind: unknown): KindConverter | undefined {
  return typeof kind === 'string' && Object.hasOwn(converters, kind)
    ? converters[kind as SectionKind]
    : undefined
}
