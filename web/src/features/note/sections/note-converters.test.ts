/*
 * Checks how stored sections turn into the editor's document and into markdown. The cases move
 * from whole notes, with their order and defaults, to malformed payloads for each listed kind, and
 * then to the details of lists and tables. Most payload cases go through `convert`, which also
 * loads the result into `noteSchema`, so a block that breaks the nesting rules fails a test even
 * where no assertion mentions it.
 */
import { describe, expect, it } from 'vitest'
import { noteSections } from '@services/sample/note-sections.ts'
import { sectionsToDocument, sectionsToMarkdown } from './note-converters'
import { convert, headers, noteSchema, section, texts } from './note.testing'
import type { NoteSection } from './section'

/**
 * The node type that a section's first block must have. These keys also drive the
 * malformed-payload suite below, so a kind that is not listed here is not run there.
 */
const blockOfKind = {
  NARRATIVE: 'paragraph',
  LIST: 'bulletList',
  KEY_VALUE: 'kvList',
  TABLE: 'plainTable',
  MEDICATION_TABLE: 'medicationTable',
  VITAL_TABLE: 'vitalTable',
  LAB_RESULTS: 'labResultTable',
  LAB_INVESTIGATIONS: 'labInvestigationTable',
  PROCEDURES: 'procedureTable',
  PATIENT_MEDICAL_HISTORY: 'lineItemGroups',
  EXAMINATION_FINDINGS: 'examinationFindingsTable',
  DIAGNOSIS: 'lineItemList',
  FOLLOW_UP: 'followUp',
  IP_ADMISSION: 'ipAdmission',
  REFERRAL: 'referralTable',
}

describe('a note', () => {
  it('without sections is one empty paragraph, and no markdown', () => {
    // The document needs at least one block to be valid for the editor, hence the paragraph.
    expect(sectionsToDocument({ sections: [] })).toEqual({ type: 'doc', content: [{ type: 'paragraph' }] })
    expect(sectionsToMarkdown({ sections: [] })).toBe('')
  })

  // `b` and `c` share order 2 and must keep their input order, while `e` has no order and sorts as
  // the largest safe integer. The input e, d, b, c, a thus becomes a, b, c, d, e.
  it('sorts sections by order, keeping ties stable and unordered ones last', () => {
    const sections = Object.entries({ e: undefined, d: 9, b: 2, c: 2, a: 0 }).map(([name, order]) =>
      section('NARRATIVE', { markdown: name === 'b' ? '' : 'Text' }, { display_name: name, order }),
    )
    // Freezing makes an in-place sort of the caller's array throw. The `null` entry must be
    // filtered out before the defaults are read from it.
    const note = { sections: Object.freeze([...sections, null as unknown as NoteSection]) }
    expect(sectionsToDocument(note).content?.map((block) => block.attrs?.displayName as string)).toEqual([
      'a',
      'b',
      'c',
      'd',
      'e',
    ])
    // `b` has empty markdown, so its title stands alone without a body line.
    expect(sectionsToMarkdown(note)).toBe('### a\nText\n\n### b\n\n### c\nText\n\n### d\nText\n\n### e\nText')
  })

  // The first case has neither a status nor an edited flag and so shows the defaults; the second
  // shows that given values pass through.
  it.each([
    [{}, { statusState: 'pending', statusError: null, editedByUser: false }],
    [
      { status: { state: 'error', error: 'Timed out' }, edited_by_user: true },
      { statusState: 'error', statusError: 'Timed out', editedByUser: true },
    ],
  ])('mirrors a section in its block: %j', (fields, attrs) => {
    const [block] = sectionsToDocument({ sections: [section('LIST', {}, { order: 5, ...fields })] }).content!
    expect(block?.attrs).toEqual({
      sectionKey: 'key',
      displayName: 'Title',
      kind: 'LIST',
      order: 5,
      ...attrs,
    })
  })

  // `constructor` exists on every ordinary object through its prototype, so a plain property
  // lookup by kind would find a function instead of nothing.
  it.each(['DIET_CHART', 'constructor'])(
    'shows only the title of a section of the unknown kind %s',
    (kind) => {
      // The blocks must be exactly one paragraph, because `toMatchObject` compares array lengths
      // too. The markdown is empty since `convert` cuts off the title line.
      expect(convert(kind, { markdown: 'Rice' })).toMatchObject({
        blocks: [{ type: 'paragraph' }],
        markdown: '',
      })
    },
  )

  it('of the sample consultation loads in the editor, and reads as a note', () => {
    // `nodeFromJSON` rejects unknown node types, but only `check` verifies the nesting; either one
    // fails the test by throwing.
    noteSchema.nodeFromJSON(sectionsToDocument({ sections: noteSections })).check()
    const markdown = sectionsToMarkdown({ sections: noteSections })
    expect(markdown).toContain('\n\n### Diagnosis\n- **Viral upper respiratory tract infection**\n\n')
    expect(markdown).toContain(
      '| Paracetamol 650 mg | 1 tablet | Up to 3 times a day | After meal | 3 days | For fever |',
    )
  })
})

describe.each(Object.entries(blockOfKind))('a malformed %s section', (kind, blockType) => {
  it('still yields its block, in a document that the editor loads', () => {
    const junk = [undefined, null, '', ' ', 0, true, 'text', [], {}, [[]], { a: { b: [1, null] } }]
    // Field names of several kinds together, so that the same payloads can be fed to each kind.
    const keys =
      'markdown items headers rows ai_suggestions procedures procedure date interval time notes recommended key label value condition category diagnosis drug_name suggestions ai_suggestion test_name'
    const filledWith = (value: unknown) => Object.fromEntries(keys.split(' ').map((key) => [key, value]))
    // The junk goes in at four depths: as the whole payload, as the value of every field, as one
    // mixed list in every field, and as a list of records whose own fields are junk. That makes 11
    // + 11 + 1 + 1 = 24 payloads for each kind.
    for (const payload of [
      ...junk,
      ...junk.map(filledWith),
      filledWith(junk),
      filledWith(junk.map(filledWith)),
    ]) {
      const { block, markdown } = convert(kind, payload)
      expect(block.type).toBe(blockType)
      // These are the traces of an object turned into text without being read, and of a missing
      // value put into a string.
      expect(JSON.stringify(block) + markdown).not.toMatch(/\[object|undefined/)
    }
  })

  // `payloadOf` files a payload that is not a record under the kind's main key. For `items` and
  // `rows` it also flattens it into a list, so the bare text and the list of one text both become
  // `['Warfarin 5 mg']`.
  it.each(['Warfarin 5 mg', ['Warfarin 5 mg']])('keeps a payload that is only %j', (payload) => {
    const { block, markdown } = convert(kind, payload)
    expect(JSON.stringify(block)).toContain('Warfarin 5 mg')
    expect(markdown).toContain('Warfarin 5 mg')
  })
})

describe('lists', () => {
  // A list marker is dropped before a word but kept before a number: `- Rest` becomes `Rest`,
  // while `- 2.50 DS` stays whole. A quote sign or a leading `1.` also stays as text. A record is
  // written as its pairs, without the code field, and a blank item still gives one empty bullet.
  it.each([
    ['- Rest', ['Rest']],
    ['- 2.50 DS', ['- 2.50 DS']],
    ['> 90 % on air', ['> 90 % on air']],
    ['1. **Rest**', ['1. **Rest**']],
    ['**Plan**\n- fluids\n- rest', ['Plan', [['fluids'], ['rest']]]],
    [{ name: 'Cough', since: '5 days', snomed_id: '49727002' }, ['name: Cough; since: 5 days']],
    [' ', ['']],
  ])('make one bullet of %j', (item, shown) => {
    expect(texts(convert('LIST', { items: [item] }).block)).toEqual([shown])
  })

  it('read marks, and write one bullet a line', () => {
    const { block, markdown } = convert('LIST', { items: ['* **Rest** well', 'Fluids'] })
    expect(block.content?.[0]?.content?.[0]?.content).toEqual([
      { type: 'text', text: 'Rest', marks: [{ type: 'bold' }] },
      { type: 'text', text: ' well' },
    ])
    expect(markdown).toBe('- **Rest** well\n- Fluids')
  })

  it('keep a list inside an item', () => {
    // The blank lines between the inner bullets must not split them into separate lists.
    const { block } = convert('LIST', { items: ['Sleep hygiene\n\n- No screens\n\n- No tea'] })
    expect(block.content?.[0]?.content?.[1]).toMatchObject({ type: 'bulletList', content: [{}, {}] })
  })

  it('of keys and values never parse a value as a quote or a list, or join lines', () => {
    const items = [
      { key: 'SpO2', value: '> 90 _on air_' },
      { key: 'Doses', value: '5\n\n10' },
      { key: 'Pain', value: 0 },
      { key: 'Plan' },
      'Rest',
      {},
    ]
    const { block, rows, markdown } = convert('KEY_VALUE', { items })
    // The underscores are read as a mark, but the leading `>` stays text. The blank line in
    // `5\n\n10` shrinks to one line break here, whereas the markdown below keeps it. The number 0
    // counts as a value, not as blank.
    expect(texts(block)).toEqual(['> 90 on air', '5\n10', '0', '', 'Rest', ''])
    expect(rows?.map((attrs) => attrs?.keyName as string)).toEqual(['SpO2', 'Doses', 'Pain', 'Plan', '', ''])
    expect(markdown).toBe('**SpO2**: > 90 _on air_\n**Doses**: 5\n\n10\n**Pain**: 0\n**Plan**: \nRest')
  })
})

describe('a table in markdown', () => {
  // Each case gives a title, a kind, a payload and the expected markdown. In the third, the
  // columns follow the table's own order, not the row's. In the fourth, two headers meet three
  // cells, so the last column takes the surplus: `-1.5, stable`.
  it.each([
    [
      'escapes its cells',
      'TABLE',
      { headers: headers('a|b', 'c', 'd'), rows: [{ 'a|b': ' 1|2\r\n3 ', c: ['x', 7], d: null }] },
      '| A\\|B | C | D |\n| --- | --- | --- |\n| 1\\|2 3 | x, 7 |  |',
    ],
    [
      'leaves out candidates, objects and codes',
      'MEDICATION_TABLE',
      {
        headers: [...headers('drug_name', 'medication_id', 'a', 'b'), { key: 'suggestions', type: 'pills' }],
        rows: [{ drug_name: 'Aspirin', medication_id: 'm1', a: { x: 1 }, b: [{ x: 1 }] }],
      },
      '| DRUG_NAME |\n| --- |\n| Aspirin |',
    ],
    [
      'finds headers for rows without',
      'MEDICATION_TABLE',
      { rows: [{ dosage: '1', drug_name: 'Aspirin', raw_name: 'asprin', match_type: 'exact' }] },
      '| Medicine | Dosage |\n| --- | --- |\n| Aspirin | 1 |',
    ],
    [
      'reads headers that are texts, and rows that are lists',
      'TABLE',
      { headers: ['eye', 'sphere'], rows: [['Left', -1.5, 'stable']] },
      '| Eye | Sphere |\n| --- | --- |\n| Left | -1.5, stable |',
    ],
    ['is nothing without headers and rows', 'VITAL_TABLE', {}, ''],
  ])('%s', (_, kind, payload, markdown) => {
    expect(convert(kind, payload).markdown).toBe(markdown)
  })
})
