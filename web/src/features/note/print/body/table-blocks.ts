/*
 * Turns clinical tables into plain ones and, where their columns allow, into entries for the
 * compact line. `configuredTable` reads headers, column keys and rows into a `Grid`, prints that,
 * and passes it to an optional fold. `byColumns` makes folds that find columns by key, wherever
 * they stand. Vitals have a layout of their own and a separate reader.
 */
import {
  all,
  fieldValue,
  flattenText,
  inBrackets,
  inParentheses,
  joined,
  joinLines,
  plainTable,
  withColonIfBlank,
  type BlockPrinter,
  type Entry,
  type Grid,
} from './markup'

export function readTableGrid(table: Element, rowClass: string, bodyClass: string): Grid {
  // The header row is found by its place, right before the body. Without a body there are no
  // headers, and `dataCells` returns an empty list.
  const headerRow = table.querySelector(`.${bodyClass}`)?.previousElementSibling
  // Headers, keys and the cells of a row are matched by index later on, so all three have to leave
  // out the same columns.
  const headerCells = dataCells(headerRow, 'data-col-header-cell')
  return {
    headers: headerCells.map((cell) => fieldValue(cell) || flattenText(cell)),
    keys: headerCells.map((cell) => cell.getAttribute('data-col-key') ?? ''),
    rows: all(table, `.${rowClass}`).map((row) => dataCells(row, 'data-col-cell').map(fieldValue)),
  }
}

/** Without marked cells, the last child holds the row's controls. */
function dataCells(row: Element | null | undefined, attribute: string): Element[] {
  const children = [...(row?.children ?? [])]
  // One marked cell is enough to leave out all unmarked ones. With none marked, "Name" and
  // "Actions" give just "Name".
  const marked = children.filter((child) => child.hasAttribute(attribute))
  return marked.length > 0 ? marked : children.slice(0, -1)
}

type Fold = (grid: Grid) => Entry[] | null

/**
 * Folds each row by the columns with these keys, the first of which must exist. `extras` are the other columns as
 * "header: value", so that a column that the doctor added is never dropped.
 */
function byColumns(wanted: string[], detailOf: (values: string[], extras: string[]) => string): Fold {
  return ({ headers, keys = [], rows }) => {
    // Without its label column a row can't be folded, and null keeps the table. The other wanted
    // columns may be missing.
    if (!keys.includes(wanted[0]!)) return null
    const entries = rows.map((cells) => {
      // A missing key has index -1, where the array holds nothing, so that value reads as an empty
      // string.
      const [label = '', ...values] = wanted.map((key) => cells[keys.indexOf(key)] ?? '')
      // Blank cells are skipped here, so an added column shows only in the rows that fill it:
      // "CBC" under METHOD gives "METHOD: CBC".
      const extras = cells.flatMap((cell, index) =>
        cell && !wanted.includes(keys[index]!) ? [joined([headers[index], cell], ': ')] : [],
      )
      return { label, detail: detailOf(values, extras) }
    })
    return orNull(entries)
  }
}

/** The entries that have some text. */
export function orNull(entries: Entry[]): Entry[] | null {
  // If no entry is left the result is null rather than an empty list, so the caller keeps the
  // table's element.
  const filled = entries.filter(({ label, detail }) => label || detail)
  return filled.length > 0 ? filled : null
}

/**
 * `spaced` joins the parts of one statement, "9 g/dL [Low]"; `listed` separates statements,
 * "Monday; Repeat: 6 weeks". Both skip blank parts.
 */
const spaced = (...parts: (string | undefined)[]) => joined(parts, ' ')
const listed = (...parts: (string | undefined)[]) => joinLines(parts)

/**
 * `name` serves twice: as the class of the block and, with `-body` added, as that of its body.
 * Without a `fold` the entries are null.
 */
function configuredTable(name: string, rowClass: string, fold?: Fold): BlockPrinter {
  return {
    selector: `.${name}`,
    print(view) {
      const grid = readTableGrid(view, rowClass, `${name}-body`)
      return { element: plainTable(grid), entries: fold?.(grid) ?? null }
    },
  }
}

function readVital(row: Element) {
  // The cells are inside the row's first child. They are told apart by order alone, so children
  // other than `div` must be filtered out first.
  const [nameCell, valueCell, notesCell] = [...(row.firstElementChild?.children ?? [])].filter((cell) =>
    cell.matches('div'),
  )
  // The first span is the name and the second the range, whose "Normal: " prefix is cut because
  // the printed column has that heading. The compact line leaves the range out.
  const [name, range] = nameCell?.querySelectorAll('span') ?? []
  return {
    name: flattenText(name),
    range: flattenText(range).replace(/^Normal:\s*/, ''),
    value: fieldValue(valueCell),
    unit: flattenText(valueCell?.querySelector('span')),
    notes: fieldValue(notesCell),
  }
}

const vitals: BlockPrinter = {
  selector: '.vital-table',
  print(view) {
    const rows = all(view, '.vital-row').map(readVital)
    return {
      element: plainTable({
        headers: ['Vital', 'Value', 'Unit', 'Normal Range', 'Notes'],
        rows: rows.map(({ name, value, unit, range, notes }) => [name, value, unit, range, notes]),
      }),
      entries: orNull(
        rows.map(({ name, value, unit, notes }) => ({
          label: name,
          detail: spaced(value, unit, inBrackets(notes)),
        })),
      ),
    }
  },
}

export const TABLE_PRINTERS = {
  // A prescription stays a table in both layouts.
  MEDICATION_TABLE: configuredTable('medication-table', 'medication-row'),
  VITAL_TABLE: vitals,
  LAB_RESULTS: configuredTable(
    'lab-result-table',
    'lab-result-row',
    (grid) =>
      byColumns(['test_name', 'value', 'unit', 'out_of_range'], ([value, unit, status], extras) =>
        spaced(value, unit, inBrackets(status), inParentheses(listed(...extras))),
      )(grid)?.map(withColonIfBlank) ?? null,
  ),
  LAB_INVESTIGATIONS: configuredTable(
    'lab-investigation-table',
    'lab-investigation-row',
    byColumns(['investigation', 'test_on', 'repeat_on', 'remarks'], ([testOn, repeatOn, remarks], extras) =>
      spaced(
        listed(testOn, repeatOn && `Repeat: ${repeatOn}`),
        inBrackets(remarks),
        inParentheses(listed(...extras)),
      ),
    ),
  ),
  PROCEDURES: configuredTable(
    'procedure-table',
    'procedure-row',
    byColumns(['procedure_name', 'timing', 'note'], ([timing, note], extras) =>
      spaced(timing, inBrackets(note), inParentheses(listed(...extras))),
    ),
  ),
  REFERRAL: configuredTable(
    'referral-table',
    'referral-row',
    byColumns(['referred_to', 'notes', 'specialty', 'phone', 'hospital'], ([notes, ...details], extras) =>
      spaced(listed(...details, ...extras), inBrackets(notes)),
    ),
  ),
  EXAMINATION_FINDINGS: configuredTable('examination-findings-table', 'examination-findings-row', (grid) => {
    // Folded before any colon is added, since whether "Pallor" gets one depends on the other rows.
    // "Knee" with "LEFT: swollen" is enough to make it "Pallor:".
    const entries = byColumns(['finding', 'status', 'detail'], (values, extras) =>
      listed(...values, ...extras),
    )(grid)
    // Beside others with a status, "Pallor" was not filled in; "Chest clear" on its own says all
    return entries?.some(({ detail }) => detail) ? entries.map(withColonIfBlank) : entries
  }),
  // Folded like any other table
  TABLE: configuredTable('plain-table', 'plain-table-row'),
}
