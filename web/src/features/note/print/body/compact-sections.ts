import {
  all,
  build,
  ENDS_WITH_PUNCTUATION,
  entryNodes,
  flattenText,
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

/** What a line of plain text can't show, such as which problem a nested "Stop glimepiride" belongs to. */
const NOT_SIMPLE = `.scribe-section, h1, h2, h3, h4, h5, h6, li li, table, img, ${STRUCK}`

/**
 * A long line without punctuation at its end, as in text from a PDF. Whether its sentence goes on in the next line
 * can't be told: "no evidence of; DVT" would read as a finding.
 */
const WRAPPED = /.{45}(?<![.,:;!?।\s])\s*\n\s*\S/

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

/** The blocks' entries and the text around them, in document order. Null if something can't be folded. */
function readEntries(section: Element, foldedBlocks: Map<Element, Entry[]>): Entry[] | null {
  if (WRAPPED.test(textWithBreaks(section))) return null
  const entries: Entry[] = []
  const foldsTables = section.getAttribute('data-kind') === 'TABLE'
  const holdsBlock = (element: Element) => [...foldedBlocks.keys()].some((block) => element.contains(block))
  let text: Entry | null = null

  function read(element: Element): boolean {
    const folded =
      foldedBlocks.get(element) ?? (foldsTables && element.matches('table') ? foldTable(element) : null)
    if (folded) {
      entries.push(...folded)
      text = null
      return true
    }
    if (element.matches(NOT_SIMPLE)) return false
    if (holdsBlock(element) || (element.matches('div') && element.querySelector(`p, ${NOT_SIMPLE}`)))
      return [...element.children].every(read)
    if (element.querySelector(NOT_SIMPLE)) return false
    // "No fever" would run into a list that begins with "Cough"
    if (element.matches('ul, ol') && text && !ENDS_WITH_PUNCTUATION.test(text.detail)) return false
    const detail = flattenText(element)
    if (detail && text) text.detail = joinLines([text.detail, detail])
    else if (detail) entries.push((text = { detail }))
    return true
  }

  return [...section.children].slice(1).every(read) ? entries : null
}

/** A word, a time, or a date such as 5/3/2026. */
const LABEL = /\p{L}|:|\d\D\d+\D\d/u

function foldTable(table: Element): Entry[] | null {
  const rows = all(table, 'tr')
  const names = all(rows[0]!, 'th').map(flattenText)
  if (table.querySelector(STRUCK) || (names.length > 0 && table.querySelector(MERGED))) return null
  const fold = (texts: string[]): Entry => {
    const [label = '', ...details] = texts
    const named = texts.map((text, column) => text && joined([names[column], text], ': '))
    // Without the names, "14: 16" doesn't say which eye, and "1: 40 mg" not whether it is for a day or a week
    if (names.length > 0 && !LABEL.test(label)) return { detail: joinLines(named) }
    // Nor would "Aspirin: yes" say that it was stopped
    const detail = names.length > 0 ? joinLines(named.slice(1)) : runTogether(details)
    return details.length > 0 ? withColonIfBlank({ label, detail }) : { label, detail }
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
