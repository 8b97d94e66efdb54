/*
 * Checks that text which looks like markup survives in a section of any kind. Each payload builder
 * spreads the same awkward values over the fields of its kind, and the section is opened in the
 * editor. The values are then looked for in the posted sections, the copied markdown and both
 * print layouts. leaves and pageText reduce those outputs to text, and plain evens out spacing and
 * escapes before the comparison.
 */
import { expect, it, vi } from 'vitest'
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { previewDocument } from '@/features/note/print'
import {
  documentToSections,
  sectionsToDocument,
  type SectionKind,
  type SectionPayload,
} from '@/features/note/sections'
import { openEditor } from '../editor.testing'

/**
 * Markers, tildes, pipes, a false tag, fractions and a line break are all things that a markdown
 * reader, an HTML parser or a typography rule could alter.
 */
const AWKWARD_VALUES = [
  '+ ve for NS1',
  '- 2.50 DS',
  '> 3 weeks',
  'Tab A 1*BD, Tab B 2*OD',
  '<-2.5 & <none>',
  '½ tab, 5~10 mg, 20~30 mg',
  '98\n6',
  '१०१ °F बुखार',
  '[Plan]: 10^9/L, 1|2_3',
  '~~500 mg~~ 250 mg',
  `5' 10", (r) knee 1/2`,
]

/** Fills the keys of as many rows as it takes to use all values. */
const rows =
  (...keys: string[]) =>
  (values: string[]): SectionPayload => ({
    headers: keys.map((key) => ({ key, label: key, type: 'text' })),
    rows: Array.from({ length: Math.ceil(values.length / keys.length) }, (_, row) =>
      Object.fromEntries(keys.map((key, column) => [key, values[row * keys.length + column] ?? ''])),
    ),
  })

/**
 * The Record type demands an entry for each SectionKind, so a new kind without one fails type
 * checking. In the table kinds the values fill row after row: the 11 values give 6 rows with two
 * keys, or 2 rows with six keys, and the last slot holds an empty string.
 */
const PAYLOADS: Record<SectionKind, (values: string[]) => SectionPayload> = {
  // The blank line makes each value a paragraph of its own.
  NARRATIVE: (values) => ({ markdown: values.join('\n\n') }),
  LIST: (items) => ({ items }),
  KEY_VALUE: (values) => ({ items: values.map((value, index) => ({ key: `Key ${index}`, value })) }),
  TABLE: rows('left', 'right'),
  MEDICATION_TABLE: rows('drug_name', 'dosage', 'frequency', 'timing', 'duration', 'notes'),
  VITAL_TABLE: rows('vital_name', 'value', 'unit', 'notes'),
  LAB_RESULTS: rows('test_name', 'value', 'unit', 'reference_range', 'out_of_range'),
  LAB_INVESTIGATIONS: rows('investigation', 'test_on', 'repeat_on', 'remarks'),
  PROCEDURES: rows('procedure_name', 'timing', 'note'),
  PATIENT_MEDICAL_HISTORY: rows('condition', 'since', 'note'),
  EXAMINATION_FINDINGS: rows('finding', 'status', 'detail'),
  DIAGNOSIS: rows('diagnosis', 'severity', 'note'),
  // The first value becomes the interval, and the others share one string, so each must be found
  // inside the longer text.
  FOLLOW_UP: ([interval, ...notes]) => ({ interval, notes: notes.join('; ') }),
  IP_ADMISSION: ([notes, ...procedures]) => ({
    recommended: true,
    procedures: procedures.map((procedure) => ({ procedure })),
    notes,
  }),
  REFERRAL: rows('referred_to', 'specialty', 'phone', 'hospital', 'notes'),
}

it('has a section of every kind in the sample that the other tests open', () => {
  const kinds: string[] = everyKindSections.map(({ kind }) => kind)
  // Lists the missing kinds by name, where a comparison of counts would only show that some are
  // absent.
  expect(Object.keys(PAYLOADS).filter((kind) => !kinds.includes(kind))).toEqual([])
})

/** A value's lines are printed on one, with a semicolon. */
const plain = (text: string) => text.replaceAll('\\|', '|').replace(/;?\s+/g, ' ')

/**
 * Arrays and objects are both walked through Object.values, and null counts as a leaf: { a: 1, b:
 * [2, null] } gives [1, 2, null].
 */
const leaves = (value: unknown): unknown[] =>
  typeof value === 'object' && value ? Object.values(value).flatMap(leaves) : [value]

function pageText(html: string): string {
  // Struck text gets its tildes back, to match the value as typed. Ends of cells, paragraphs and
  // items become spaces, or neighbouring values would run together.
  const markup = html.replace(/<\/?s>/g, '~~').replace(/<(br|\/td|\/p|\/li)>/g, ' ')
  // Parsing also decodes entities, so "&lt;" is compared as "<".
  return new DOMParser().parseFromString(markup, 'text/html').body.textContent
}

it.each(Object.entries(PAYLOADS))(
  'keeps every value of %s on screen, on paper, copied and posted',
  async (kind, payloadOf) => {
    // For the letterhead
    vi.stubGlobal('fetch', () => Promise.resolve(new Response('{}')))
    const section = { key: 'key', display_name: 'Title', kind: kind as SectionKind, order: 0 }
    const sections = [{ ...section, payload: payloadOf(AWKWARD_VALUES) }]
    const { container, instance } = await openEditor(sectionsToDocument({ sections }).content!)
    document.body.dataset.printContent = ''
    container.dataset.noteId = 'note'
    const print = async (compact: boolean) =>
      pageText((await previewDocument('session', 'note', { compact }))!.previewHtml)

    const posted = documentToSections(instance.getJSON())
    const outputs = {
      posted: posted.flatMap(({ payload }) => leaves(payload)).join(' '),
      copied: instance.getMarkdown(),
      'standard print': await print(false),
      'compact print': await print(true),
    }
    // Pairs each lost value with the output that lost it, so a failure names both. "98\n6" and a
    // printed "98; 6" both reduce to "98 6" and count as equal.
    const changed = Object.entries(outputs).flatMap(([output, text]) =>
      AWKWARD_VALUES.filter((value) => !plain(text).includes(plain(value))).map((value) => [output, value]),
    )
    expect(changed).toEqual([])
    // Sections that were posted once must come back the same from another conversion, or each save
    // would alter the note.
    expect(documentToSections(sectionsToDocument({ sections: posted }))).toEqual(posted)
  },
)
