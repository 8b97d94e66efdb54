import {
  all,
  build,
  entryNodes,
  flattenText,
  itemsOf,
  joined,
  joinLines,
  MERGED,
  runTogether,
  STRUCK,
  textWithBreaks,
  withColonIfBlank,
  type Entry,
} from './markup'
import { orNull } from './table-blocks'

/** What a line of plain text can't show, such as what a nested item belongs to. */
const NOT_SIMPLE = `.scribe-section, h1, h2, h3, h4, h5, h6, li li, table, img, ${STRUCK}`

const isOneLine = (text: Element) => all(text, 'p').length < 2 && !textWithBreaks(text).trim().includes('\n')

/** Null for text of several lines, and for what a line can't show. */
function foldText(text: Element): Entry[] | null {
  if (text.matches(NOT_SIMPLE) || text.querySelector(NOT_SIMPLE)) return null
  const isList = text.matches('ul, ol')
  if (!(isList ? [...text.children] : [text]).every(isOneLine)) return null
  const lines = isList ? itemsOf(text) : [flattenText(text)]
  return lines.filter(Boolean).map((detail) => ({ detail }))
}

/**
 * Folds each section into one line where that loses nothing; the others get a title line in place of their header.
 * `foldedBlocks` holds the entries of the clinical blocks.
 */
export function foldSections(body: Element, foldedBlocks: Map<Element, Entry[]>): void {
  for (const section of all(body, '.scribe-section')) {
    const header = section.firstElementChild
    if (!header?.matches('header')) continue
    const title = flattenText(header)
    const entries = readEntries(section, foldedBlocks)
    if (!entries)
      header.replaceWith(title && build('p', 'compact-line compact-table-title', build('strong', '', title)))
    else if (entries.length === 0) section.remove()
    else section.replaceWith(compactLine(section, title, entries))
  }
}

/** Typed text of several lines keeps its lines. Clinical entries, plain lists and single lines are folded. */
function readEntries(section: Element, foldedBlocks: Map<Element, Entry[]>): Entry[] | null {
  if (!all(section, '.print-field > bdi, .kv-item > :last-child').every(isOneLine)) return null
  const foldsTables = section.getAttribute('data-kind') === 'TABLE'
  const entries: Entry[] = []
  let isBelowText = false

  function read(element: Element): boolean {
    const block =
      foldedBlocks.get(element) ?? (foldsTables && element.matches('table') ? foldTable(element) : null)
    if (!block && element.matches('div, dl') && element.querySelector(`p, li, .kv-item, ${NOT_SIMPLE}`))
      return [...element.children].every(read)
    const folded = block ?? foldText(element)
    if (!folded?.length) return folded !== null
    if (isBelowText && !block) return false
    isBelowText = !block
    entries.push(...folded)
    return true
  }

  return [...section.children].slice(1).every(read) ? entries : null
}

function foldTable(table: Element): Entry[] | null {
  const rows = all(table, 'tr')
  const names = rows[0]!.querySelector('td') ? [] : all(rows[0]!, 'th').map(flattenText)
  if (table.querySelector(STRUCK) || (names.length > 0 && table.querySelector(MERGED))) return null
  const fold = (texts: string[]): Entry => {
    const [label = '', ...details] = texts.map((text, column) => text && joined([names[column], text], ': '))
    if (details.length === 0) return { label, detail: '' }
    const entry = withColonIfBlank({
      label,
      detail: names.length > 0 ? joinLines(details) : runTogether(details),
    })
    // A first column with a heading, such as "Yes" beside "No", is not a label of the others
    return names[0] ? { detail: joinLines([entry.label, entry.detail]) } : entry
  }
  return orNull(
    rows.filter((row) => row.querySelector('td')).map((row) => fold([...row.children].map(flattenText))),
  )
}

function compactLine(section: Element, title: string, entries: Entry[]): Element {
  const line = build(
    'p',
    'compact-line',
    ...(title ? [build('strong', 'compact-title', `${title}: `)] : []),
    ...entries.flatMap((entry, index) => [...(index > 0 ? [' | '] : []), ...entryNodes(entry)]),
  )
  line.setAttribute('data-section-key', section.getAttribute('data-section-key') ?? '')
  return line
}
