/*
 * Turns labelled fields and lists of items into their printed form. Each printer reads the texts
 * of the view that its selector matches, and returns an element together with the same content as
 * entries for the compact line. A block with nothing to show returns an empty entry list, not
 * null, so it doesn't stop its section from being folded.
 */
import { shownDetail } from '../../blocks/line-items/sub-labels'
import {
  all,
  build,
  entryNodes,
  flattenText,
  inParentheses,
  joined,
  joinLines,
  textAt,
  withColonIfBlank,
  type BlockPrinter,
  type Entry,
  type PrintedBlock,
} from './markup'

/** One labelled line per entry. */
const asFields = (entries: Entry[]): PrintedBlock => ({
  element: build('div', '', ...entries.map((entry) => build('p', 'print-field', ...entryNodes(entry)))),
  entries,
})

/**
 * Drops a label whose value is blank, unlike `keyValue`, which prints it with a colon.
 */
const hasDetail = ({ detail }: Entry) => detail !== ''

function readLineItem(item: Element): Entry {
  const details = all(item, '.line-item-attribute').map((attribute) =>
    shownDetail(textAt(attribute, '.line-item-attr-key'), textAt(attribute, '.line-item-attr-value')),
  )
  return { label: textAt(item, '.line-item-name'), detail: joined(details, ', ') }
}

export const lineItems: BlockPrinter = {
  selector: '.line-item-category',
  print(view) {
    const label = textAt(view, '.line-item-category-label')
    const items = all(view, '.line-item')
      .map(readLineItem)
      .filter((item) => item.label)
    if (items.length === 0) return asFields([])
    const texts = items.map((item) => joined([item.label, inParentheses(item.detail)], ' '))
    const listItem = (item: Entry) =>
      build('li', '', build('strong', '', item.label ?? ''), item.detail && ` (${item.detail})`)
    const list = build('ul', '', ...items.map(listItem))
    // A labelled category becomes one entry, "Allergies" with "Penicillin (Reaction: rash); Dust".
    // Without a label, each item is an entry of its own.
    return {
      element: build('div', '', label ? build('p', 'print-category', label) : '', list),
      entries: label ? [{ label, detail: joinLines(texts) }] : items,
    }
  },
}

const followUpDate: BlockPrinter = {
  selector: '.follow-up-date-row',
  print(view) {
    const [date, interval] = [textAt(view, '.follow-up-date'), textAt(view, '.follow-up-interval')]
    // "5 Mar" and "3 days" give "5 Mar (3 days)". An interval without a date stands alone, without
    // parentheses.
    const detail = date ? joined([date, inParentheses(interval)], ' ') : interval
    return asFields([{ label: textAt(view, '.follow-up-label'), detail }].filter(hasDetail))
  },
}

const labelledField = (className: string): BlockPrinter => ({
  selector: `.${className}`,
  print(view) {
    const value = view.querySelector(`.${className}-value`)
    const [label, detail] = [view.getAttribute('data-label') ?? '', flattenText(value)]
    if (!value || !detail) return asFields([])
    // The value keeps its formatting
    const heading = label ? [build('strong', '', label), ': '] : []
    // `build` moves the nodes out of the view, so the text for `detail` has to be read before
    // this. The spread copies the live node list before the move shortens it.
    const line = build('p', 'print-field', ...heading, build('bdi', '', ...value.childNodes))
    return { element: build('div', '', line), entries: [{ label, detail }] }
  },
})

const plannedProcedures: BlockPrinter = {
  selector: '.ip-procedure-row',
  print(view) {
    const detail = joined(all(view, '.ip-procedure-text').map(flattenText), ', ')
    return asFields([{ label: textAt(view, '.ip-admission-label'), detail }].filter(hasDetail))
  },
}

const keyValue: BlockPrinter = {
  selector: '.kv-item',
  print(view) {
    const [label, detail] = [flattenText(view.children[0]), flattenText(view.children[1])]
    if (!label && !detail) return asFields([])
    // A label alone, "Smoking", becomes "Smoking:", and both the row and the entry use that form.
    const entry = withColonIfBlank({ label, detail })
    // The value keeps its paragraphs and formatting.
    const row = build('div', 'kv-item', build('strong', '', entry.label ?? ''), view.children[1] ?? '')
    return { element: row, entries: [entry] }
  },
}

export const FIELD_PRINTERS = {
  FOLLOW_UP: [followUpDate, labelledField('follow-up-field')],
  IP_ADMISSION: [plannedProcedures, labelledField('ip-admission-field')],
  KEY_VALUE: [keyValue],
}
