/*
 * Collects the table configs in one list and offers lookups by table name and by row name.
 */
import { examinationFindingsTableConfig } from './examination-findings'
import { labInvestigationTableConfig } from './lab-investigation'
import { labResultTableConfig } from './lab-result'
import { medicationTableConfig } from './medication'
import { plainTableConfig } from './plain'
import { procedureTableConfig } from './procedure'
import { referralTableConfig } from './referral'
import type { TableConfig } from './table-config'

/**
 * A new table must be added here to be found by either lookup or by configsWithAiSuggestions.
 */
export const tableConfigRegistry: readonly TableConfig[] = [
  labResultTableConfig,
  labInvestigationTableConfig,
  medicationTableConfig,
  procedureTableConfig,
  examinationFindingsTableConfig,
  referralTableConfig,
  plainTableConfig,
]

/**
 * Built once on load. Names must be unique, as a later duplicate would replace the earlier config.
 */
const byTableName = new Map(tableConfigRegistry.map((config) => [config.tableName, config]))
const byRowName = new Map(tableConfigRegistry.map((config) => [config.rowName, config]))

/**
 * An unknown or omitted name gives undefined.
 */
export const configByTableName = (name = '') => byTableName.get(name)

export const configByRowName = (name = '') => byRowName.get(name)

/**
 * Currently the lab investigation and medication tables, in registry order.
 */
export const configsWithAiSuggestions = () => tableConfigRegistry.filter((config) => config.aiSuggestions)
