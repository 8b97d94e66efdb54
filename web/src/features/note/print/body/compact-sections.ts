import {
  all,
  build,
  ENDS_WITH_PUNCTUATION,
  entryNodes,
  flattenText,
  itemsOf,
  joined,
  joinLines,
  MERGED,
  normalise,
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

/** Lines that are indented or aligned with spaces: on one line, a pressure of the left eye would lose its side. */
const ALIGNED = /(?:^|\S[ \u00a0])[ \u00a0]{2,}\S/m

function needsItsLines(paragraph: Element): boolean {
  const text = textWithBreaks(paragraph)
  const next = paragraph.nextElementSibling
  return ALIGNED.test(text) || WRAPPED.test(`${text}\n${next?.matches('p') ? next.textContent : ''}`)
}

/** The next line belongs to this one. */
const GOES_ON = /[:,=→–—-]$/

const hasLabel = (line: string) => line.includes(': ')

/**
 * Typed lines on one line, with a bar between them: in "Stop aspirin; zinc", zinc would seem to be stopped too. Null if
 * they have to stay: below "Stop:", in groups that a blank line separates, or if only some have a label. A hurried reader
 * of "Avoid: ibuprofen | Paracetamol" would avoid both.
 */
function foldText(text: string): string | null {
  const groups = text.trim().split(/\n\s*\n/)
  const lines = groups.flatMap((group) => group.split('\n').map(normalise))
  const areMixed = lines.some(hasLabel) && !lines.every(hasLabel)
  if (lines.length > 1 && (areMixed || lines.some((line) => GOES_ON.test(line)))) return null
  return groups.length > 1 && groups.length < lines.length ? null : joinLines(lines, ' | ')
}

/** A field's value has no bars: what stands below its "Stop: aspirin" would seem to be stopped too. */
const LABEL_ABOVE_LINE = /[:=→–—-](\s.*)?\n\s*\S/

function needsItsFieldLines(value: Element): boolean {
  const paragraphs = all(value, 'p')
  return LABEL_ABOVE_LINE.test((paragraphs.length ? paragraphs : [value]).map(textWithBreaks).join('\n'))
}

/** The typed lines of a paragraph, or the items of a list. */
function linesOf(element: Element): string[] {
  if (element.matches('ul, ol')) return itemsOf(element)
  return element.matches('p') ? textWithBreaks(element).split('\n').map(normalise) : [flattenText(element)]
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

/** The blocks' entries and the text around them, in document order. Null if something can't be folded. */
function readEntries(section: Element, foldedBlocks: Map<Element, Entry[]>): Entry[] | null {
  if (all(section, 'p').some(needsItsLines)) return null
  if (all(section, '.print-field > bdi, .kv-item > :last-child').some(needsItsFieldLines)) return null
  const entries: Entry[] = []
  const foldsTables = section.getAttribute('data-kind') === 'TABLE'
  const holdsBlock = (element: Element) => [...foldedBlocks.keys()].some((block) => element.contains(block))
  let text = ''

  function addText(): boolean {
    const detail = foldText(text)
    if (detail) entries.push({ detail })
    text = ''
    return detail !== null
  }

  function read(element: Element): boolean {
    const folded =
      foldedBlocks.get(element) ?? (foldsTables && element.matches('table') ? foldTable(element) : null)
    if (folded) {
      const isTextFolded = addText()
      entries.push(...folded)
      return isTextFolded
    }
    if (element.matches(NOT_SIMPLE)) return false
    if (holdsBlock(element) || (element.matches('div') && element.querySelector(`p, ${NOT_SIMPLE}`)))
      return [...element.children].every(read)
    if (element.querySelector(NOT_SIMPLE)) return false
    const isList = element.matches('ul, ol')
    // "No fever" would run into a list that begins with "Cough"
    if (isList && text && !ENDS_WITH_PUNCTUATION.test(text.trimEnd())) return false
    const lines = linesOf(element).join('\n')
    // Where lines share a paragraph, as in pasted and generated text, the next paragraph is another group
    const isGroup = isList || lines.includes('\n')
    const isNewGroup = isGroup || element.matches('.print-gap')
    text += `${isNewGroup ? '\n\n' : '\n'}${lines}${isGroup ? '\n' : ''}`
    return true
  }

  return [...section.children].slice(1).every(read) && addText() ? entries : null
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
    // Under "Yes" and "No", "Fruits: No: juice" would forbid both, so a column with a heading is no label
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
