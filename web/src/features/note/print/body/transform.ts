import type { SectionKind } from '../../sections'
import { foldSections } from './compact-sections'
import { FIELD_PRINTERS, lineItems } from './field-blocks'
import {
  all,
  build,
  flattenText,
  MERGED,
  normalise,
  STRUCK,
  textAt,
  type BlockPrinter,
  type Entry,
} from './markup'
import { TABLE_PRINTERS } from './table-blocks'

const EDITING_AIDS = [
  '.column-resize-handle',
  '.grip-column',
  '.grip-row',
  '.tableControls',
  '[id^="DndDescribedBy-"]',
  '[id^="DndLiveRegion-"]',
  '.not-codified-mirror',
  '.line-item-add-category-row',
  '.ip-suggested-procedures',
  '.line-item[data-blank]',
  '.ProseMirror-separator',
  '.ProseMirror-trailingBreak',
  '.sr-only',
  'svg',
].join()

/**
 * Icons are about half of the markup, so they are stripped before parsing. Typed text is escaped and can't
 * match.
 */
const ICONS = /<svg xmlns="http.*?<\/svg>/gs

/**
 * Turns the note as the editor renders it into the body of the print document: editing aids go and clinical blocks
 * become plain markup. The compact layout also folds each section into one line.
 *
 * The classes and attributes that are read here are a contract with the editor's node views.
 */
export function compactPrintTransform(html: string, compact: boolean): string {
  const { body } = new DOMParser().parseFromString(html.replace(ICONS, ''), 'text/html')
  removeEditingAids(body)
  printCheckboxes(body)
  const foldedBlocks = printBlocks(body)
  removeControls(body)
  all(body, 'table').forEach(trimTable)
  all(body, 'colgroup').forEach(fitColumns)
  all(body, '[data-kind="MEDICATION_TABLE"] table:has(thead)').forEach(sizeColumns)
  if (compact) foldSections(body, foldedBlocks)
  for (const section of all(body, '.scribe-section')) if (!hasSomethingToPrint(section)) section.remove()
  keepDosesTogether(body)
  return body.innerHTML
}

/** A line may end after a hyphen, which would tear "0-0-1" apart and cut the sign off "- 0.75". */
function keepDosesTogether(body: Element): void {
  const texts = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const found: Text[] = []
  while (texts.nextNode()) found.push(texts.currentNode as Text)
  for (const text of found) {
    // An inline block would lose the line through or under it
    if (text.parentElement?.closest(`${STRUCK}, u`)) continue
    // With a group in the expression, every second part is a match
    const parts = text.data.split(/((?<!\S)[-–+] \p{N}\S*|\S*\p{N}(?: ?[-–] ?\p{N}\S*)+)/u)
    if (parts.length > 1)
      text.replaceWith(...parts.map((part, index) => (index % 2 ? build('span', 'print-dose', part) : part)))
  }
}

function removeEditingAids(body: Element): void {
  for (const aid of all(body, EDITING_AIDS)) aid.remove()
  // Emptied now and removed later, since table cells may be found by their position.
  for (const element of all(body, '[data-no-print]')) element.replaceChildren()
  for (const mark of all(body, '.not-codified')) mark.replaceWith(...mark.childNodes)
  for (const header of all(body, '.scribe-section > header')) {
    const title = textAt(header, '[data-section-title]')
    header.replaceChildren(title && build('h3', '', title))
  }
}

/** The label of a checklist's box is for screen readers, and the box's value is always "on". */
function printCheckboxes(body: Element): void {
  for (const box of all(body, 'li input[type=checkbox]')) {
    const item = box.closest('li')!
    const isChecked = item.getAttribute('data-checked') === 'true'
    ;(box.closest('label') ?? box).remove()
    item.classList.add('print-task')
    if (flattenText(item)) (item.querySelector('p') ?? item).prepend(isChecked ? '☑ ' : '☐ ')
  }
}

/** The compact layout folds a block into a line only in a section of its own kind. */
const PRINTERS: Record<SectionKind, BlockPrinter | BlockPrinter[]> = {
  ...TABLE_PRINTERS,
  ...FIELD_PRINTERS,
  // Ordinary text, or line items, which are folded in any section
  NARRATIVE: [],
  LIST: [],
  DIAGNOSIS: [],
  PATIENT_MEDICAL_HISTORY: [],
}

/** Replaces each clinical block's view. Returns the compact entries of the replacements that have some. */
function printBlocks(body: Element): Map<Element, Entry[]> {
  const folded = new Map<Element, Entry[]>()
  function print(printer: BlockPrinter, kind?: string) {
    for (const view of all(body, printer.selector)) {
      const sectionKind = view.closest('.scribe-section')?.getAttribute('data-kind')
      const isStruck = view.querySelector(STRUCK) !== null
      const { element, entries } = printer.print(view)
      view.replaceWith(element)
      if (entries && !isStruck && (!kind || kind === sectionKind)) folded.set(element, entries)
    }
  }
  for (const [kind, printers] of Object.entries(PRINTERS))
    for (const printer of [printers].flat()) print(printer, kind)
  print(lineItems)
  return folded
}

const isBlank = (element: Element) => !normalise(element.textContent) && !element.querySelector('img')

function removeControls(body: Element): void {
  for (const control of all(body, 'button, [data-no-print]')) control.remove()
  for (const field of all(body, 'input, textarea'))
    field.replaceWith(field.getAttribute('data-print-value') ?? field.getAttribute('value') ?? '')
  for (const element of all(body, 'p, li').filter(isBlank)) {
    // The gap stays, since what follows no longer belongs to the text above
    if (element.matches('p')) element.nextElementSibling?.classList.add('print-gap')
    element.remove()
  }
  for (const element of all(body, '[contenteditable]')) element.removeAttribute('contenteditable')
}

/** Drops blank rows and columns, and the table if no row is left. */
function trimTable(table: Element): void {
  const rows = all(table, 'tr')
  // A pasted table may have only header cells
  if (!isBlank(table) && !table.querySelector('thead, td')) return
  const bodyRows = rows.filter((row) => row.querySelector('td'))
  const filled = bodyRows.filter((row) => !isBlank(row))
  if (filled.length === 0) return table.remove()
  // With merged cells, a position in a row is not a column.
  if (table.querySelector(MERGED)) return
  for (const row of bodyRows) if (!filled.includes(row)) row.remove()
  for (let column = rows[0]!.children.length - 1; column >= 0; column--) {
    if (filled.some(({ children }) => children[column] && !isBlank(children[column]!))) continue
    for (const row of rows) row.children[column]?.remove()
    table.querySelector('colgroup')?.remove()
  }
}

/** The last columns of a table that is wider than the page would be cut off. */
function fitColumns(colgroup: Element): void {
  const columns = [...colgroup.querySelectorAll('col')]
  const widths = columns.map(({ style }) => parseFloat(style.width) || 100)
  const total = widths.reduce((sum, width) => sum + width, 0)
  if (total > 600)
    columns.forEach(({ style }, column) => (style.width = `${(100 * widths[column]!) / total}%`))
}

const CELL_PADDING_LETTERS = 4
const MAX_COLUMN_LETTERS = 20

/**
 * Sizes the columns by their content, so that a name or a dose is not broken mid-word. An automatic layout
 * would do that too, but can run off the page.
 */
function sizeColumns(table: Element): void {
  const rows = all(table, 'tr')
  const headers = all(table, 'th')
  const needs = headers.map((_, column) => {
    const texts = rows.map((row) => row.children[column]?.textContent ?? '')
    const words = texts.flatMap((text) => text.split(' '))
    // The medicine and its strength should stay on one line; other texts may take two.
    const lines = column === 0 ? 1 : 2
    const letters = Math.max(...words.map((word) => word.length), ...texts.map((text) => text.length / lines))
    return CELL_PADDING_LETTERS + Math.min(letters, MAX_COLUMN_LETTERS)
  })
  const total = needs.reduce((sum, need) => sum + need, 0)
  headers.forEach((header, column) =>
    header.setAttribute('style', `width: ${((100 * needs[column]!) / total).toFixed(1)}%`),
  )
}

function hasSomethingToPrint(section: Element): boolean {
  const lengthOf = (element: Element) => (element.textContent ?? '').replace(/\s/g, '').length
  const labels = all(section, 'header, .compact-table-title')
  return (
    section.querySelector('table, img') !== null ||
    lengthOf(section) > labels.reduce((sum, label) => sum + lengthOf(label), 0)
  )
}
