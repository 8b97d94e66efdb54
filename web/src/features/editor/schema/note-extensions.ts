/*
 * Assembles the extensions of a note editor and the schema that goes with them. Both are built on
 * first use and kept for the life of the module, so later calls get the same extension objects.
 * Whether uncodified entries are highlighted is decided by filtering the kept list, not by
 * building another.
 */
import { getSchema, type Extensions } from '@tiptap/core'
import type { Schema } from '@tiptap/pm/model'
import { askAiSuggestions } from '@/features/askai/suggestions'
import {
  examinationFindingsTableConfig,
  labInvestigationTableConfig,
  labResultTableConfig,
  medicationTableConfig,
  plainTableConfig,
  procedureTableConfig,
  referralTableConfig,
  type TableConfig,
} from '@/features/note/blocks'
import { followUpExtensions } from '../blocks/follow-up'
import { ipAdmissionExtensions } from '../blocks/ip-admission'
import { kvItem, kvList } from '../blocks/key-value'
import { lineItemExtensions, notCodifiedMarker } from '../blocks/line-items'
import { sectionBlock } from '../blocks/section'
import { createRowNodeType, createTableNodeType } from '../blocks/table'
import { vitalRow, vitalTable } from '../blocks/vitals'
import { insertAnchor } from '../editing/insert-anchor'
import { standardNoteExtensions } from './standard-extensions'

/**
 * The table and its rows come from one config, so the two types match.
 */
const tableNodes = (config: TableConfig) => [createTableNodeType(config), createRowNodeType(config)]

/**
 * The plain table's row type comes after `insertAnchor`, apart from its table type. Pairing them
 * with `tableNodes` would change the order.
 */
const allExtensions = (): Extensions => [
  ...standardNoteExtensions(),
  sectionBlock,
  askAiSuggestions,
  kvList,
  kvItem,
  ...tableNodes(medicationTableConfig),
  vitalTable,
  vitalRow,
  ...tableNodes(labResultTableConfig),
  ...tableNodes(labInvestigationTableConfig),
  ...tableNodes(procedureTableConfig),
  ...tableNodes(examinationFindingsTableConfig),
  notCodifiedMarker,
  ...followUpExtensions,
  ...ipAdmissionExtensions,
  ...tableNodes(referralTableConfig),
  createTableNodeType(plainTableConfig),
  insertAnchor,
  createRowNodeType(plainTableConfig),
  ...lineItemExtensions,
]

let extensions: Extensions | undefined
let schema: Schema | undefined

/** Every node type and plugin of a note. Among extensions of equal priority, the order here decides. */
export function buildNoteEditorExtensions({ highlightNotCodified = true } = {}): Extensions {
  extensions ??= allExtensions()
  // Compares by identity, which works because the list holds this very object. `filter` returns a
  // new array, so a caller that changes it leaves the kept list alone.
  return extensions.filter((extension) => highlightNotCodified || extension !== notCodifiedMarker)
}

/** For working on a note without an editor. Each editor has a schema of its own: don't mix their nodes. */
export function noteSchema(): Schema {
  // Built from the default options, so it includes `notCodifiedMarker`.
  return (schema ??= getSchema(buildNoteEditorExtensions()))
}
