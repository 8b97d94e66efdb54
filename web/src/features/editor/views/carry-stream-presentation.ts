/*
 * Carries table layout, row extras and AI suggestions from the document on screen into a newly
 * converted one. Tables pair up by section key, and lab result rows by the identity of their test.
 * Whatever finds no partner keeps its own attributes.
 */
import type { JSONContent } from '@tiptap/core'
import { cellText, configsWithAiSuggestions, labResultTableConfig } from '@/features/note/blocks'

const TABLE_ATTRS = ['columns', 'columnWidths', 'columnOrder', 'hiddenColumns']
const ROW_ATTRS = ['customFields', 'trend', 'pendingConflict']

/**
 * Copies what the doctor arranged in the live document's tables into a fresh conversion, mutating it in
 * place.
 */
export function carryStreamPresentation(live: JSONContent | undefined, fresh: JSONContent): JSONContent {
  if (!live) return fresh
  for (const [from, to] of matchingTables(live, fresh, labResultTableConfig.tableName)) {
    copyAttributes(from, to, TABLE_ATTRS)
    for (const row of to.content ?? []) {
      // Takes the first key that exactly one live row shares. A key found on two rows is passed
      // over, since it can't tell which of them is meant, and the next key is tried.
      const match = rowIdentityKeys(row)
        .map((key) => from.content?.filter((liveRow) => rowIdentityKeys(liveRow).includes(key)))
        .find((rows) => rows?.length === 1)?.[0]
      if (match) copyAttributes(match, row, ROW_ATTRS)
    }
  }
  for (const { tableName } of configsWithAiSuggestions()) {
    for (const [from, to] of matchingTables(live, fresh, tableName))
      copyAttributes(from, to, ['aiSuggestions'])
  }
  return fresh
}

/** What identifies a lab result's test, the most reliable first. */
export function rowIdentityKeys({ attrs }: JSONContent): string[] {
  const values = {
    nalvo: cellText(attrs?.nalvoId),
    vital: cellText(attrs?.vitalId),
    name: cellText(attrs?.test_name).toLowerCase(),
  }
  // With both ids blank, a test named " CRP " yields just `name:crp`. The prefix keeps an id from
  // matching a name with the same text.
  return Object.entries(values).flatMap(([kind, value]) => (value.trim() ? `${kind}:${value.trim()}` : []))
}

function matchingTables(live: JSONContent, fresh: JSONContent, type: string): [JSONContent, JSONContent][] {
  const keyOf = (table: JSONContent) => cellText(table.attrs?.sectionKey).trim()
  const liveTables = new Map(nodesOfType(live, type).map((table) => [keyOf(table), table]))
  // Tables without a section key would otherwise pair up with unrelated ones.
  liveTables.delete('')
  return nodesOfType(fresh, type).flatMap((table) => {
    const match = liveTables.get(keyOf(table))
    return match ? [[match, table]] : []
  })
}

function nodesOfType(node: JSONContent, type: string): JSONContent[] {
  return node.type === type ? [node] : (node.content?.flatMap((child) => nodesOfType(child, type)) ?? [])
}

/** The editor's JSON has every attribute; an empty one must not erase what the run has sent since. */
function copyAttributes(from: JSONContent, to: JSONContent, names: string[]): void {
  for (const name of names) {
    const value: unknown = from.attrs?.[name]
    // `Object.keys` gives nothing for null, an empty string, array or object, nor for a number or
    // boolean, so just filled strings, arrays and objects are carried over.
    if (Object.keys(value ?? {}).length) to.attrs = { ...to.attrs, [name]: value }
  }
}
