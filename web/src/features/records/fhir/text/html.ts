import { isRecord } from '@common/is-record.ts'
import { markExponents } from '@/features/note/blocks'

const ELEMENTS =
  'a abbr address article aside b bdi bdo big blockquote body br caption center cite code col colgroup dd del ' +
  'details dfn div dl dt em figcaption figure font footer h[1-6] head header hr html i iframe img input ins kbd ' +
  'label li link main mark meta nav ol p pre q s samp script section small span strike strong style sub summary ' +
  'sup table tbody td tfoot th thead time title tr tt u ul var wbr'
const ATTRIBUTE = String.raw`\s+(?:[\w:.-]+\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'<>]+)|data-[\w-]+|checked|disabled|hidden|nowrap)`

/** Strict, because "if SBP <target and HR >60" and "if K <a level of >5" are instructions, not markup. */
const HTML_TAG_PATTERN = new RegExp(
  String.raw`</?(?:${ELEMENTS.replaceAll(' ', '|')})(?:${ATTRIBUTE})*\s*/?>`,
  'gi',
)
const BLOCK_CLOSE_PATTERN = /^<\/(p|h[1-6]|ul|ol|table|blockquote)\b/i
const BOXES = 'caption|d[dt]|div|pre|section'
const LINE_BREAK_PATTERN = new RegExp(String.raw`^<(/?br|hr|/(li|tr|${BOXES}))\b`, 'i')
const BLOCK_OPEN_PATTERN = new RegExp(String.raw`^<(p|h[1-6]|ul|ol|dl|table|blockquote|${BOXES})\b`, 'i')
/** Any of these, and the blanks around it. */
const BLOCK_IN_CELL = new RegExp(String.raw`\s*(?:</?(?:p|ul|ol|dl|${BOXES})(?:\s[^>]*)?>|\n)\s*`, 'gi')
/** Becomes a line break, unless the block begins a line anyway. */
const BLOCK_START = '\uE000'
const LIST_ITEM_PATTERN = /^<li\b/i
const STRUCK_OUT_PATTERN = /^<\/?(del|s|strike)\b/i
/** As many text editors write it. */
const STRUCK_OUT_BY_STYLE = /(<(span|p|li)\b[^>]*\bline-through\b[^>]*>)(.*?)(?=<\/\2\s*>)/gis
const BR_TAG = /<br\s*\/?>/gi
const HTML_ROW = /<tr[\s>].*?<\/tr\s*>/gis
const CELL_BOUNDARY = /<\/t[dh]\s*>\s*(?=<t[dh][\s>])/gi

/** "&le;" or "&#8804;" as its character. What isn't an entity stays as it is. */
const decodeEntity = (entity: string) =>
  new DOMParser().parseFromString(`<body>${entity}`, 'text/html').body.textContent.replace('\u00A0', ' ')

/** Keeps each row of an HTML or a pipe table on one line, and its cells apart: 10 and 5 must not become 105. */
function flattenTableRows(text: string): string {
  const lines = text
    .replace(HTML_ROW, (row) =>
      row.replace(BR_TAG, ' ').replace(BLOCK_IN_CELL, ' ').replace(CELL_BOUNDARY, ' | '),
    )
    .split('\n')
  const hasPipe = (index: number) => lines[index]?.includes('|')
  return lines
    .map((line, at) =>
      hasPipe(at) && (hasPipe(at - 1) || hasPipe(at + 1)) ? line.replace(BR_TAG, ' ') : line,
    )
    .join('\n')
}

function tagText(tag: string): string {
  if (BLOCK_CLOSE_PATTERN.test(tag)) return '\n\n'
  if (LINE_BREAK_PATTERN.test(tag)) return '\n'
  if (BLOCK_OPEN_PATTERN.test(tag)) return BLOCK_START
  // A withdrawn dose must not read as one that counts.
  if (STRUCK_OUT_PATTERN.test(tag)) return '~~'
  return LIST_ITEM_PATTERN.test(tag) ? '- ' : ''
}

/** Run it once only: what an entity decodes to may look like a tag. */
function stripHtml(text: string): string {
  if (text.search(HTML_TAG_PATTERN) < 0) return text
  return flattenTableRows(markExponents(text))
    .replace(STRUCK_OUT_BY_STYLE, '$1<s>$3</s>')
    .replace(HTML_TAG_PATTERN, tagText)
    .replace(/(?<=(?:^|\n|- )[\s\uE000]*)\uE000/g, '')
    .replace(/\uE000+/g, '\n')
    .replace(/&#?\w+;/g, decodeEntity)
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** A copy in which every string that holds HTML is plain text. */
export function stripHtmlDeep<T>(value: T): T {
  if (typeof value === 'string') return stripHtml(value) as T
  if (Array.isArray(value)) return value.map(stripHtmlDeep) as T
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, stripHtmlDeep(part)])) as T
}
