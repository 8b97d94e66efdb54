// Shared by diagnoses, symptoms and the medical history: lists of names with details and a code.

import type { JSONContent } from '@tiptap/core'
import { categoryOf, detailLabel, findSubLabel, recordOrEmpty, subLabelSlug, type SubLabel } from '../blocks'
import { isHiddenCodeKey } from '../blocks/hidden-code-fields'
import { childrenOf, nodeText, textBlock } from './nodes'
import { readTablePayload, textOf } from './payload'
import type { TableHeader, TableRow } from './section'

export type Detail = [key: string, value: string]

export interface LineItemEntry {
  name: string
  /** The name's code in the catalogue. */
  codeId?: string
  /** Additional codes. */
  code?: Record<string, unknown> | null
  subLabelOptions?: readonly SubLabel[]
  details: Detail[]
}

export function buildLineItem({
  name,
  codeId = '',
  code,
  subLabelOptions = [],
  details,
}: LineItemEntry): JSONContent {
  const furtherCodes = code && Object.keys(code).length ? code : null
  return {
    type: 'lineItem',
    attrs: {
      codeId,
      codedName: codeId || furtherCodes ? name : '',
      code: furtherCodes,
      subLabelOptions,
    },
    content: [
      textBlock('lineItemName', name),
      ...details.map(([key, value]) => ({
        type: 'lineItemAttribute',
        content: [textBlock('lineItemAttrKey', key), textBlock('lineItemAttrValue', value)],
      })),
    ],
  }
}

export function buildLineItemList(
  categoryKey: string,
  entries: LineItemEntry[] = [],
  headers: TableHeader[] = [],
): JSONContent {
  return { type: 'lineItemList', attrs: { categoryKey, headers }, content: entries.map(buildLineItem) }
}

export function readLineItem(item: JSONContent) {
  return {
    name: nodeText(item.content?.[0]),
    codeId: textOf(item.attrs?.codeId),
    code: recordOrEmpty(item.attrs?.code),
    details: childrenOf(item, 'lineItemAttribute').map(({ content }): Detail => [
      nodeText(content?.[0]),
      nodeText(content?.[1]),
    ]),
  }
}

export const lineItemsOf = (list: JSONContent | undefined) => childrenOf(list, 'lineItem')

export function cleanCellText(value: unknown): string {
  return textOf(value)
    .replace(/\s*[\r\n]\s*/g, ' ')
    .trim()
}

/** A row's filled cells by key, those with a header first, without its codes and the skipped keys. */
export function rowDetails(row: TableRow, headers: TableHeader[], skipped: readonly string[]): Detail[] {
  return [...new Set([...headers.map(({ key }) => key), ...Object.keys(row)])]
    .filter((key) => !skipped.includes(key) && !isHiddenCodeKey(key))
    .map((key): Detail => [key, cleanCellText(row[key])])
    .filter(([, value]) => value)
}

/**
 * An item's details as a row's cells. No detail is lost: one that would overwrite the name or a code gets a key of its
 * own, and two with one label share their cell.
 */
export function detailCells(
  details: Detail[],
  headers: TableHeader[],
  subLabels: readonly SubLabel[],
  reserved: readonly string[],
): Record<string, string> {
  const cells = new Map<string, string>()
  for (const [text, value] of details.filter(([, value]) => value)) {
    const label = detailLabel(text)
    const header = headers.find((header) => header.label.trim().toLowerCase() === label.toLowerCase())
    const named = header?.key ?? findSubLabel(label, subLabels)?.key ?? (subLabelSlug(label) || label)
    const key = reserved.includes(named) || isHiddenCodeKey(named) ? `${named}_detail` : named
    cells.set(key, [cells.get(key), value].filter(Boolean).join(', '))
  }
  return Object.fromEntries(cells)
}

/** The headers that a list keeps from its payload. */
export const storedHeaders = (node: JSONContent | undefined) =>
  readTablePayload({ headers: node?.attrs?.headers as unknown }).headers

export const detailText = ([label, value]: Detail) => `${detailLabel(label)}: ${value}`

export function lineItemMarkdownLine(name: string, pairs: string[], free = false): string {
  const text = name.trim()
  if (!text) return ''
  if (free) return `- ${text}`
  return pairs.length ? `- **${text}** (${pairs.join('; ')})` : `- **${text}**`
}

export function labelledLinesMarkdown(label: string, lines: string[]): string {
  const filled = lines.filter(Boolean)
  return filled.length ? [`**${label}**`, ...filled].join('\n') : ''
}

/** An item that was copied from the middle has no name, and its first detail may have no key. */
const copiedDetailsText = (item: JSONContent) =>
  childrenOf(item, 'lineItemAttribute')
    .map(({ content = [] }) => content.map(nodeText).filter(Boolean).join(': '))
    .filter(Boolean)
    .join('; ')

export function lineItemListMarkdown(list: JSONContent): string {
  const { label, free, unlabeled } = categoryOf(textOf(list.attrs?.categoryKey))
  const lines = lineItemsOf(list).map((item) => {
    if (item.content?.[0]?.type === 'lineItemAttribute') return copiedDetailsText(item)
    const { name, details } = readLineItem(item)
    return lineItemMarkdownLine(name, details.filter(([, value]) => value).map(detailText), free)
  })
  return unlabeled ? lines.filter(Boolean).join('\n') : labelledLinesMarkdown(label, lines)
}
