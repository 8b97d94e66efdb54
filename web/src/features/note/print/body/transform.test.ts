/*
 * Runs small pieces of note HTML through `compactPrintTransform` and checks what would be printed.
 * The helpers build sections, tables, vitals and line items in the shape that the printers read,
 * and `print` parses the result into the few views that the tests compare. The first suite covers
 * the compact layout, with one table of content that folds into a line and one of content that
 * must not. The second runs its cases in both layouts, and the single tests at the end use the
 * ordinary one.
 */
import { describe, expect, it } from 'vitest'
import { compactPrintTransform } from './transform'

/**
 * The badge and the button sit beside the title in the header. Folded lines are expected to start
 * with "Title: ", so each of those cases also checks that neither is printed.
 */
const section = (kind: string, title: string, content: string) =>
  `<div class="scribe-section" data-kind="${kind}" data-section-key="key">
    <header><h3 data-section-title>${title}</h3><span>READY</span><button>Delete</button></header><div>${content}</div>
  </div>`

/**
 * The attribute and the text differ, so a reader that took the element's text would put "stale" in
 * the result.
 */
const field = (text: string) => `<textarea data-print-value="${text}">stale</textarea>`

/** The headers are the columns' keys, and their labels are in capitals. */
function table(name: string, rowClass: string, headers: string[], ...rows: string[][]): string {
  // An expected "METHOD: CBC" thus shows both that the column was known by its key and that its
  // label was printed.
  const head = headers
    .map((key) => `<div data-col-header-cell data-col-key="${key}">${key.toUpperCase()}</div>`)
    .join('')
  const cells = (row: string[]) => row.map((text) => `<div data-col-cell>${field(text)}</div>`).join('')
  // The button is a child of the row without a cell marker. It must not be counted as a column,
  // which would shift nothing here but add an empty one.
  const body = rows
    .map((row) => `<div class="${rowClass}">${cells(row)}<button>Delete row</button></div>`)
    .join('')
  // The header row has to come right before the body, because `readTableGrid` looks for it there.
  return `<div class="${name}"><div>${head}</div><div class="${name}-body">${body}</div></div>`
}

/**
 * The extra `div` around the cells matters: `readVital` looks for them inside the row's first
 * child. The range is in the input but in none of the expected compact lines.
 */
const vital = (name: string, value: string, unit: string, notes = '') =>
  `<div class="vital-row"><div><div><span>${name}</span><span>Normal: 60-100</span></div>
    <div><input value="${value}"><span>${unit}</span></div><div><input value="${notes}"></div></div></div>`

/**
 * With the defaults the attribute element is still there but empty, and must add no detail: "Dust"
 * is expected without parentheses. An empty name makes the whole item disappear.
 */
const lineItem = (name: string, key = '', value = '') =>
  `<div class="line-item"><span class="line-item-name"><span class="not-codified">${name}</span></span>
    <span class="line-item-attribute"><span class="line-item-attr-key">${key}</span><span class="line-item-attr-value">${value}</span></span></div>`
/**
 * The button is inside the label, so reading the label must skip it to give "Allergies" and not
 * "Allergies Remove".
 */
const category = (label: string, items: string) =>
  `<div class="line-item-category"><div class="line-item-category-label">${label}<button>Remove</button></div>${items}</div>`

/**
 * The state is expected as ☑ or ☐ before the text. Neither the input's value "on" nor the hidden
 * caption may show up.
 */
const task = (text: string, checked: boolean) =>
  `<li data-checked="${checked}"><label><input type="checkbox" value="on"><span>Task item checkbox</span></label><div><p>${text}</p></div></li>`

function print(html: string, compact: boolean) {
  // Parsing the output again checks the escaping too: "Hb <b>9" comes back whole only if it was
  // written as text, since a real tag would vanish from `textContent`.
  const { body } = new DOMParser().parseFromString(compactPrintTransform(html, compact), 'text/html')
  const texts = (root: Element, selector: string) =>
    [...root.querySelectorAll(selector)].map((one) => one.textContent)
  // Only `text` has its whitespace collapsed. `lines` and `grid` are compared as they are, so a
  // doubled space in a folded line fails.
  return {
    body,
    text: body.textContent.replace(/\s+/g, ' ').trim(),
    lines: texts(body, '.compact-line'),
    grid: [...body.querySelectorAll('tr')].map((row) => texts(row, 'th, td')),
  }
}

describe('the compact layout', () => {
  // `method` isn't among the columns that the fold for lab results names, so it stands for one
  // that the doctor added and is expected in parentheses.
  const labs = ['test_name', 'value', 'unit', 'out_of_range', 'method']
  // Each row gives the section's kind, its content and the line expected after the title. In the
  // table without headings, "1", "5" and "days" become "1; 5 days": a semicolon between two
  // numbers, a space before a word. A first column is a label only if its heading is blank or
  // there are no headings, hence "IOP: Left: 14; Right: 28" but "Right: 14; Left: 16".
  it.each([
    [
      'VITAL_TABLE',
      `<div class="vital-table">${vital('Pulse', '72', 'bpm', 'after exercise')}${vital('SpO2', '98', '%')}</div>`,
      'Pulse: 72 bpm [after exercise] | SpO2: 98 %',
    ],
    [
      'LAB_RESULTS',
      table(
        'lab-result-table',
        'lab-result-row',
        labs,
        ['Hb', '9', 'g/dL', 'Low', 'CBC'],
        ['', '', '', '', ''],
        ['HIV', '', '', '', ''],
      ),
      'Hb: 9 g/dL [Low] (METHOD: CBC) | HIV:',
    ],
    [
      'LAB_INVESTIGATIONS',
      table(
        'lab-investigation-table',
        'lab-investigation-row',
        ['investigation', 'test_on', 'repeat_on', 'remarks'],
        ['TSH', 'Monday', '6 weeks', 'fasting'],
      ),
      'TSH: Monday; Repeat: 6 weeks [fasting]',
    ],
    [
      'PROCEDURES',
      table(
        'procedure-table',
        'procedure-row',
        ['procedure_name', 'timing', 'side'],
        ['Biopsy', 'today', 'left'],
      ),
      'Biopsy: today (SIDE: left)',
    ],
    [
      'REFERRAL',
      table(
        'referral-table',
        'referral-row',
        ['referred_to', 'specialty', 'notes'],
        ['Dr Rao', 'ENT', 'urgent'],
      ),
      'Dr Rao: ENT [urgent]',
    ],
    [
      'EXAMINATION_FINDINGS',
      table(
        'examination-findings-table',
        'examination-findings-row',
        ['finding', 'status', 'detail', 'left'],
        ['Throat', 'no pus', 'red', ''],
        ['Knee', '', '', 'swollen'],
        ['Pallor', '', '', ''],
      ),
      'Throat: no pus; red | Knee: LEFT: swollen | Pallor:',
    ],
    [
      'EXAMINATION_FINDINGS',
      table(
        'examination-findings-table',
        'examination-findings-row',
        ['finding', 'status'],
        ['Chest clear', ''],
      ),
      'Chest clear',
    ],
    [
      'TABLE',
      '<table><tr><th>Drug</th><th>Stopped</th></tr><tr><td>Aspirin</td><td>Yes</td></tr></table>',
      'Drug: Aspirin; Stopped: Yes',
    ],
    [
      'TABLE',
      '<table><tr><th>Right</th><th>Left</th></tr><tr><td>14</td><td>16</td></tr></table>',
      'Right: 14; Left: 16',
    ],
    [
      'TABLE',
      '<table><tr><th></th><th>Left</th><th>Right</th></tr><tr><td>IOP</td><td>14</td><td>28</td></tr></table>',
      'IOP: Left: 14; Right: 28',
    ],
    ['TABLE', '<table><tr><th>Name</th><td>Ravi</td></tr></table>', 'Name: Ravi'],
    [
      'TABLE',
      table(
        'plain-table',
        'plain-table-row',
        ['Drug', 'Noon', 'Night'],
        ['Zinc', '1', '2'],
        ['Iron', '', '1'],
        ['Calcium', '', ''],
      ),
      'DRUG: Zinc; NOON: 1; NIGHT: 2 | DRUG: Iron; NIGHT: 1 | DRUG: Calcium:',
    ],
    [
      'PATIENT_MEDICAL_HISTORY',
      category('Allergies', lineItem('Penicillin', 'Reaction', 'rash') + lineItem('Dust')) +
        category('Surgery', lineItem('')),
      'Allergies: Penicillin (Reaction: rash); Dust',
    ],
    [
      'DIAGNOSIS',
      category('', lineItem('Asthma', 'Since', '2019') + lineItem('Gout', '', 'left toe')),
      'Asthma: Since: 2019 | Gout: Note: left toe',
    ],
    [
      'FOLLOW_UP',
      `<div class="follow-up-date-row"><span class="follow-up-label">Date of the next visit</span><span class="follow-up-date">5 Mar</span><span class="follow-up-interval">3 days</span></div>
       <div class="follow-up-field" data-label="Notes"><div class="follow-up-field-value"><p>With reports</p></div></div>`,
      'Date of the next visit: 5 Mar (3 days) | Notes: With reports',
    ],
    [
      'KEY_VALUE',
      `<dl class="kv-list"><div class="kv-item"><input value="Diet"><div><p>Low salt</p></div></div>
        <div class="kv-item"><input value="Smoking"><div></div></div></dl>`,
      'Diet: Low salt | Smoking:',
    ],
    ['LIST', '<ul><li><p>Stop aspirin</p></li><li><p>Insulin</p></li></ul>', 'Stop aspirin | Insulin'],
    ['LIST', '<ol start="2"><li><p>Bend</p></li><li><p>Repeat 2</p></li></ol>', '2. Bend | 3. Repeat 2'],
    ['NARRATIVE', '<p></p><p>Hb &lt;b&gt;9</p>', 'Hb <b>9'],
    ['TABLE', '<table><tr><td>Zinc</td><td>1</td><td>5</td><td>days</td></tr></table>', 'Zinc: 1; 5 days'],
    ['NARRATIVE', `<ul>${task('Fasting', true)}${task('Consent', false)}</ul>`, '☑ Fasting | ☐ Consent'],
    [
      'VITAL_TABLE',
      `<p>Sitting.</p><div class="vital-table">${vital('Pulse', '72', 'bpm')}</div><p>Recheck.</p>`,
      'Sitting. | Pulse: 72 bpm | Recheck.',
    ],
  ])('folds %s into one line (%#)', (kind, content, line) => {
    // Comparing the whole list also rules out a second compact line for the same section.
    expect(print(section(kind, 'Title', content), true).lines).toEqual([`Title: ${line}`])
  })

  // The last column is a selector for what must survive. One line would make struck-out "10 mg"
  // look valid, lose which item "Stop glimepiride" belongs to, or put a merged "28" under one eye
  // only. The lab table stays because it lacks `test_name`, the column that its fold can't do
  // without.
  it.each([
    ['MEDICATION_TABLE', table('medication-table', 'medication-row', ['Name'], ['Paracetamol']), 'table'],
    ['LAB_RESULTS', table('lab-result-table', 'lab-result-row', ['method'], ['CBC']), 'table'],
    ['NARRATIVE', '<p>See</p><table><tr><td>this</td></tr></table>', 'table'],
    ['NARRATIVE', '<p>Take <s>10 mg</s> 5 mg</p>', 's'],
    ['NARRATIVE', '<ol><li>Diabetes<ul><li>Stop glimepiride</li></ul></li><li>Asthma</li></ol>', 'li li'],
    ['NARRATIVE', '<p>Stop:<br>Aspirin</p>', 'br'],
    ['NARRATIVE', '<p>Stop aspirin</p><p>Zinc</p>', 'p + p'],
    ['NARRATIVE', '<p>No fever</p><ul><li>Cough</li></ul>', 'li'],
    ['LIST', '<ul><li><p>Stop:<br>Aspirin</p></li><li><p>Zinc</p></li></ul>', 'li'],
    ['TABLE', '<table><tr><td>Zinc</td><td><s>10 mg</s> 5 mg</td></tr></table>', 's'],
    [
      'TABLE',
      '<table><tr><th>Eye</th><th>Left</th><th>Right</th></tr><tr><td>IOP</td><td colspan="2">28</td></tr></table>',
      'table',
    ],
    ['KEY_VALUE', '<div class="kv-item"><input value="Changes"><div>Stop:<br>Aspirin</div></div>', 'br'],
    [
      'FOLLOW_UP',
      '<div class="follow-up-field" data-label="Notes"><div class="follow-up-field-value">Stop:\nAspirin</div></div>',
      '.print-field',
    ],
    ['KEY_VALUE', '<div class="kv-item"><input value="Zinc"><div><s>10 mg</s> 5 mg</div></div>', 's'],
    [
      'FOLLOW_UP',
      '<div class="follow-up-field" data-label="Notes"><div class="follow-up-field-value"><s>10 mg</s> 5 mg</div></div>',
      's',
    ],
  ])('keeps content that does not fit one line under a title line: %s (%#)', (kind, content, kept) => {
    const { lines, body } = print(section(kind, 'Title', content), true)
    // No colon here: the title stands on a line of its own above the kept content, instead of
    // opening a folded line.
    expect(lines).toEqual(['Title'])
    expect(body.querySelector(kept)).not.toBeNull()
  })
})

describe.each([false, true])('with compact %s', (compact) => {
  it('lets an Urdu value run from right to left beside its English label', () => {
    const value = 'بخار ہو تو 650 mg'
    const notes = `<div class="follow-up-field" data-label="Notes"><div class="follow-up-field-value">${value}</div></div>`
    const { body } = print(section('FOLLOW_UP', 'Follow-up', notes), compact)
    // The `bdi` must hold the value and nothing else. With the label inside it, the English word
    // would set the direction of the whole line.
    expect(body.querySelector('bdi')?.textContent).toBe(value)

    const symptoms = print(
      section('SYMPTOMS', 'Symptoms', category('', lineItem('Fever', 'Note', value))),
      compact,
    )
    // This value is part of a longer plain string, where no element can isolate it. The Unicode
    // characters U+2068 and U+2069 open and close the isolation instead.
    expect(symptoms.body.textContent).toContain(`Note: \u2068${value}\u2069`)
  })

  it('prints the typed cells without blank rows and columns', () => {
    const medicines = table(
      'medication-table',
      'medication-row',
      ['drug_name', 'route', 'dosage'],
      ['Paracetamol', '', '650 mg'],
      ['', '', ''],
    )
    // "route" is blank in both rows and goes together with its heading, as does the blank second
    // row. The grid is the same in both layouts because a medication table isn't folded.
    expect(print(section('MEDICATION_TABLE', 'Rx', medicines), compact).grid).toEqual([
      ['DRUG_NAME', 'DOSAGE'],
      ['Paracetamol', '650 mg'],
    ])
  })

  it('prints a table that has only a header row, such as the one around a copied letter', () => {
    // The only cell is a `th`. A check for filled `td` cells alone would take the table for empty
    // and lose the letter.
    const letter = '<table><tbody><tr><th><p>Stop warfarin</p></th></tr></tbody></table>'
    expect(print(section('NARRATIVE', 'Letter', letter), compact).text).toContain('Stop warfarin')
  })

  it('prints a label without a value, such as a medicine whose dose is unknown', () => {
    // The label comes from the input's `value` attribute, and the empty `div` is the missing
    // value. The colon in the expected text shows that something was left blank.
    const item = '<div class="kv-item"><input value="Metformin"><div></div></div>'
    expect(print(section('KEY_VALUE', 'Current Medication', item), compact).text).toContain('Metformin:')
  })

  it('leaves out badges, controls and suggestions that were never accepted', () => {
    // The same table without `data-no-print` around it would be printed, and "Warfarin" would then
    // read as prescribed.
    const suggested = `<div data-no-print>${table('medication-table', 'medication-row', ['Name'], ['Warfarin'])}</div>`
    const { text } = print(
      section('NARRATIVE', 'Advice', `<p>Rest</p>${suggested}<button>Add row</button>`),
      compact,
    )
    // Colons and spaces are removed because the layouts separate title and text differently. What
    // remains must match exactly, so a stray "READY" or "Add row" fails too.
    expect(text.replaceAll(/[: ]/g, '')).toBe('AdviceRest')
  })

  it('removes sections with nothing to print', () => {
    // Three ways to be empty: a blank label with a blank value, a category whose only item has no
    // name, and a table whose only row is blank though it has a heading.
    const note = [
      section('KEY_VALUE', 'Keys', '<div class="kv-item"><input value=""><div><p></p></div></div>'),
      section('PATIENT_MEDICAL_HISTORY', 'History', category('Allergies', lineItem(''))),
      section('MEDICATION_TABLE', 'Rx', table('medication-table', 'medication-row', ['Name'], [''])),
    ]
    // An empty result means that the titles went as well, not just the contents.
    expect(print(note.join(''), compact).text).toBe('')
  })
})

it('keeps the space between groups of lines', () => {
  // The two empty paragraphs are expected to vanish and leave a single `print-gap` on the line
  // after them. "Aspirin" follows "Stop:" directly and gets none.
  const { body } = print('<p>Stop:</p><p>Aspirin</p><p></p><p></p><p>Metformin</p>', false)
  expect([...body.children].map(({ className }) => className)).toEqual(['', '', 'print-gap'])
})

it('keeps the numbers of a dose on one line', () => {
  const { body } = print(
    '<p>Twice a day (1-0-1), then ½-0-½ or 2.5–5 ml - not 3 - or 1 - 0 - 1 or LE - 0.75, <s>4-5</s></p>',
    false,
  )
  // Brackets and commas that touch a dose stay with it, and so does the sign in "- 0.75". The "3
  // -" with no number after it and the struck-out "4-5" are not expected as doses.
  expect([...body.querySelectorAll('.print-dose')].map((dose) => dose.textContent)).toEqual([
    '(1-0-1),',
    '½-0-½',
    '2.5–5',
    '1 - 0 - 1',
    '- 0.75,',
  ])
})

it('fits a resized table to the page, which would cut off its last columns', () => {
  const html = `<table><colgroup><col style="width: 800px"><col style="min-width: 25px"></colgroup>
    <tr><td>Warfarin</td><td>2 mg</td></tr></table>`
  const columns = [...print(html, false).body.querySelectorAll('col')]
  // The shares match widths of 800 and 100, since 800 / 900 is 89 % and 100 / 900 is 11 %.
  // Counting the second column by its minimum of 25 would give 97 and 3.
  expect(columns.map(({ style }) => parseFloat(style.width).toFixed())).toEqual(['89', '11'])
})

it('drops the controls column of a table whose cells are not marked', () => {
  // No cell has a marker, so `dataCells` falls back to leaving out the last child. That must
  // happen in the header and in the row alike, or "Actions" would stand above nothing.
  const html = `<div class="medication-table"><div><div>Name</div><div>Actions</div></div><div class="medication-table-body">
    <div class="medication-row"><div><input value="Zinc"></div><div data-no-print><button>x</button></div></div></div></div>`
  expect(print(html, false).grid).toEqual([['Name'], ['Zinc']])
})
