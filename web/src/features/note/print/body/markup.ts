/**
 * Helpers for reading the rendered note and building its printed form. Text is only ever inserted as text
 * nodes.
 */

/** One item of a printed line, such as "Pulse" and "72 bpm". */
export interface Entry {
  label?: string
  detail: string
}

/** What was not filled in keeps its colon: "HIV" or "Smoking" alone would read as a finding. */
export const withColonIfBlank = ({ label, detail }: Entry): Entry => ({
  label: label && !detail ? `${label}:` : label,
  detail,
})

export const all = (root: Element, selector: string) => [...root.querySelectorAll(selector)]

export const normalise = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()

export const joined = (parts: readonly (string | undefined)[], separator: string) =>
  parts.filter(Boolean).join(separator)

/** Joins separate texts by a space, or by a semicolon between numbers: "Take 1" and "5 days" is not "1 5 days". */
export const runTogether = (parts: readonly string[]) =>
  parts
    .filter(Boolean)
    .reduce(
      (line, next) => joined([line, next], /\p{N}$/u.test(line) && /^\p{N}/u.test(next) ? '; ' : ' '),
      '',
    )

/** Puts lines or list items on one line, as separate statements: "No vomiting, loose stools" would deny both. */
export const joinLines = (lines: readonly (string | undefined)[]) =>
  lines.reduce<string>((text, line) => joined([text, line], /[.,:;!?।]$/.test(text) ? ' ' : '; '), '')

/** Text that was typed, pasted or generated, whose line breaks show on screen. */
const onOneLine = (text: string | null | undefined) => joinLines((text ?? '').split('\n').map(normalise))

export const inBrackets = (text: string | undefined) => text && `[${text}]`
export const inParentheses = (text: string | undefined) => text && `(${text})`

const BLOCKS = 'div, p, ul, ol, li, blockquote, h1, h2, h3, h4, h5, h6, input, button'

export const textWithBreaks = (node: Node): string =>
  node.nodeName === 'BR' ? '\n' : [...node.childNodes].map(textWithBreaks).join('') || (node.nodeValue ?? '')

/** A list's items. Those of a numbered one keep their numbers, since a text may refer to them. */
export function itemsOf(list: Element): string[] {
  const start = Number(list.getAttribute('start') ?? 1)
  const texts = [...list.children].map(flattenText)
  return list.matches('ol') ? texts.map((text, index) => `${start + index}. ${text}`) : texts
}

/** An element's text on one line: blocks are joined by a space, list items by a semicolon. */
export function flattenText(element: Element | null | undefined): string {
  if (!element || element.matches('button')) return ''
  if (element.matches('input')) return onOneLine(element.getAttribute('value'))
  if (element.matches('ul, ol')) return joinLines(itemsOf(element))
  if (!element.querySelector(BLOCKS)) return onOneLine(textWithBreaks(element))
  const parts: string[] = []
  let inline = ''
  for (const node of element.childNodes) {
    if (node instanceof Element && (node.matches(BLOCKS) || node.querySelector(BLOCKS))) {
      parts.push(onOneLine(inline), flattenText(node))
      inline = ''
    } else inline += textWithBreaks(node)
  }
  const hasParagraphs = [...element.children].some((child) => child.matches('p + p'))
  return (hasParagraphs ? joinLines : runTogether)([...parts, onOneLine(inline)])
}

/** Struck-out text would read as valid in a line of plain text. */
export const STRUCK = 's, del'

/** The merged cells of a table. */
export const MERGED = '[colspan]:not([colspan="1"]), [rowspan]:not([rowspan="1"])'

export const textAt = (root: Element, selector: string) => flattenText(root.querySelector(selector))

/** The value of a field inside the element, which the capture copied into attributes. */
export const fieldValue = (element: Element | undefined) =>
  onOneLine(
    element?.querySelector('input')?.getAttribute('value') ??
      element?.querySelector('[data-print-value]')?.getAttribute('data-print-value'),
  )

// Images in a document without a window load nothing.
const inert = document.implementation.createHTMLDocument()

export function build(tag: string, className: string, ...children: (Node | string)[]): Element {
  const element = inert.createElement(tag)
  if (className) element.className = className
  element.append(...children)
  return element
}

/** A value has a direction of its own: beside an English label, the "650 mg" of an Urdu one would be torn apart. */
export function entryNodes({ label, detail }: Entry): (Node | string)[] {
  if (!label) return [detail]
  return [build('strong', '', label), ...(detail ? [': ', build('bdi', '', detail)] : [])]
}

export interface Grid {
  headers: string[]
  /** The columns' keys, which stay the same when a label changes. */
  keys?: string[]
  rows: string[][]
}

export function plainTable({ headers, rows }: Grid): Element {
  const row = (tag: string, texts: string[]) => build('tr', '', ...texts.map((text) => build(tag, '', text)))
  return build(
    'table',
    '',
    build('thead', '', row('th', headers)),
    build('tbody', '', ...rows.map((cells) => row('td', cells))),
  )
}

/** A clinical block in both of its printed forms. */
export interface PrintedBlock {
  /** Replaces the editor's view. */
  element: Element
  /** For the compact layout's single line. Null keeps the element there too. */
  entries: Entry[] | null
}

export interface BlockPrinter {
  selector: string
  print(view: Element): PrintedBlock
}
