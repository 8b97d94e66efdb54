/*
 * Checks how follow-up and admission payloads appear as blocks and as Markdown. Each test passes a
 * payload through convert and compares the block's attributes, its texts and the Markdown line.
 * The cases mark the limits of date reading and the handling of hidden codes and empty fields.
 */
import { describe, expect, it } from 'vitest'
import { convert, texts } from '../note.testing'

describe('a follow-up', () => {
  // Each case gives the payload, the stored date, the block's texts and the text after the date
  // label. The case with +13:00 guards against a shift of time zone: in UTC that moment is still 3
  // March. Its midnight is not shown as a time.
  it.each([
    [
      { date: '2025-03-04', interval: '2 weeks' },
      '2025-03-04',
      [['Tue, 4 Mar 25', '2 weeks'], ''],
      'Tue, 4 Mar 25 (2 weeks)',
    ],
    [
      { date: '2025-03-04T00:05:00', time: 'noon' },
      '2025-03-04T00:05:00',
      [['Tue, 4 Mar 25', ''], '12:05 AM', ''],
      'Tue, 4 Mar 25\n**Time**: 12:05 AM',
    ],
    [
      { date: '2025-03-04T00:00:00+13:00' },
      '2025-03-04T00:00:00+13:00',
      [['Tue, 4 Mar 25', ''], ''],
      'Tue, 4 Mar 25',
    ],
    [
      { date: '4 March 2025, 10:30' },
      '2025-03-04T10:30:00',
      [['Tue, 4 Mar 25', ''], '10:30 AM', ''],
      'Tue, 4 Mar 25\n**Time**: 10:30 AM',
    ],
    [
      { date: 'On 4 March 2025 (Tuesday).', time: 'evening' },
      '2025-03-04',
      [['Tue, 4 Mar 25', ''], 'evening', ''],
      'Tue, 4 Mar 25\n**Time**: evening',
    ],
    [
      { date: 'after Diwali', interval: '3 weeks' },
      '',
      [['after Diwali (3 weeks)', ''], ''],
      'after Diwali (3 weeks)',
    ],
  ])('shows %j', (payload, isoDate, shown, line) => {
    const { block, rows, markdown } = convert('FOLLOW_UP', payload)
    expect(rows?.[0]).toEqual({ isoDate })
    expect(texts(block)).toEqual(shown)
    expect(markdown).toBe(`**Follow-up date**: ${line}`)
  })

  // Incomplete, ambiguous, impossible or negated dates must come out word for word. June has 30
  // days, so the 31st must not roll over to 1 July.
  it.each([
    'Day 5',
    '5 March',
    '5 March 10:30',
    'March 2027',
    '05/03/2027',
    '2027-13-45T10:00',
    'Room 4, 12 Mar 2027',
    'Not on 12 Mar 2027',
    '31 June 2027',
    '2027-06-31',
  ])('invents no date for %j', (date) => {
    expect(convert('FOLLOW_UP', { date }).markdown).toBe(`**Follow-up date**: ${date}`)
  })

  it('shows extra fields after the notes, and hides codes', () => {
    // Covers the kinds of empty value: the code 0 is kept while an empty code is dropped, and an
    // empty place has a field in the block but no line in the Markdown. The array gets no field.
    const { block, rows, markdown } = convert('FOLLOW_UP', {
      visit_number: 2,
      place: '',
      tests: ['CBC'],
      notes: ' Fasting ',
      service_id: 0,
      snomed_id: '',
    })
    expect(block.attrs).toEqual({ hiddenFields: { service_id: 0 } })
    expect(rows?.slice(1)).toEqual([{ keyName: 'notes' }, { keyName: 'visit_number' }, { keyName: 'place' }])
    expect(markdown).toBe('**Notes**: Fasting\n**Visit Number**: 2')
  })
})

describe('an admission', () => {
  it.each([
    [true, 'Yes'],
    [false, 'No'],
    ['True', 'Yes'],
    ['if the fever goes on', 'if the fever goes on'],
    [undefined, ''],
  ])('shows the advice %j', (recommended, advice) => {
    const { block, markdown } = convert('IP_ADMISSION', { recommended })
    // The inner array is the procedure line with its one empty chip, and the last text is the
    // empty notes field.
    expect(texts(block)).toEqual([advice, [''], ''])
    // Without advice the expected Markdown is the empty string itself.
    expect(markdown).toBe(advice && `**Advised**: ${advice}`)
  })

  it('keeps each procedure whole, with one empty slot after them', () => {
    // The untrimmed name and the numeric id are deliberate: the chip shows "X-ray" and holds "7",
    // while meta must keep both values as they came.
    const xRay = { procedure: ' X-ray ', procedure_id: 7, service_id: 's1' }
    const { block, markdown } = convert('IP_ADMISSION', {
      procedures: [xRay, { procedure: ' ' }, 'Biopsy'],
      ward_type: 'General',
      notes: 'Fasting',
      icd10_code: 'J18',
    })
    expect(block.attrs).toEqual({ hiddenFields: { icd10_code: 'J18' } })
    expect(texts(block)).toEqual(['', ['X-ray', 'Biopsy', ''], 'Fasting', 'General'])
    expect(block.content?.[1]?.content?.map(({ attrs }) => attrs)).toEqual([
      { procedureId: '7', meta: xRay },
      { procedureId: '', meta: { procedure: 'Biopsy' } },
      { procedureId: '', meta: {} },
    ])
    expect(markdown).toBe(
      '**Recommended procedures**: X-ray, Biopsy\n**Notes**: Fasting\n**Ward Type**: General',
    )
  })
})
