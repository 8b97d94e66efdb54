/*
 * Tests the option engines for frequency, duration and dosage through their two uses: suggest,
 * which lists options while someone types, and normalize, which rewrites text once it is
 * committed. Text with more than one meaning may yield several suggestions but must stay unchanged
 * when committed. The last test covers how a medicine's row is mapped to a dosage form.
 */
import { describe, expect, it, vi } from 'vitest'
import {
  dosageEngineFor,
  durationEngine,
  frequencyEngine,
  rowDosageForm,
  UNIT_SEPARATOR,
  type OptionEngine,
} from '.'
import { DOSAGE_FORMS, type DosageForm } from './dosage-forms'

// Replaces only getDrugDetails and keeps the module's other exports. Ids other than "tablet" and
// "vial" yield null, so for them the form can come only from the name.
vi.mock('../catalogue/drug-details', async (original) => ({
  ...(await original<object>()),
  getDrugDetails: (id: string) =>
    ({
      tablet: { dosage: { unit_name: 'Tablet' } },
      vial: { dosage: { unit_name: 'ml', dosage_form: 'Vial' } },
    })[id] ?? null,
}))

const engines = {
  frequency: frequencyEngine,
  duration: durationEngine,
  general: dosageEngineFor(),
  tablet: dosageEngineFor('tablet'),
  liquid: dosageEngineFor('liquid'),
  injection: dosageEngineFor('injection'),
  respule: dosageEngineFor('respule'),
  drops: dosageEngineFor('drops'),
  oralDrops: dosageEngineFor('oralDrops'),
}
type EngineName = keyof typeof engines

/**
 * Flattens the suggestions into one line, with " | " between groups. A group without a label shows
 * just its options, as in "Every 7 hours".
 */
const offered = (engine: EngineName, text: string) =>
  engines[engine]
    .suggest(text)
    .map(({ label, options }) => (label ? `${label}: ` : '') + options.join(', '))
    .join(' | ')

/**
 * Covers each form of the table, including those without an entry in engines, so a new form is
 * checked without a change here.
 */
const dosageEngines = Object.keys(DOSAGE_FORMS).map((form) => [form, dosageEngineFor(form as DosageForm)])

it.each<[string, OptionEngine]>(
  Object.entries({ ...engines, ...(Object.fromEntries(dosageEngines) as Record<string, OptionEngine>) }),
)('%s has no shorthand that two labels share', (_name, { entries, normalize }) => {
  // Each label must normalise to itself and each alias to its own label. A failure lists the text
  // with both readings, which shows the two labels that compete for it.
  const misread = entries.flatMap(({ label, aliases }) =>
    [label, ...aliases]
      .filter((text) => normalize(text) !== label)
      .map((text) => `${text}: ${label} or ${normalize(text)}`),
  )
  expect(misread).toEqual([])
})

describe('suggestions', () => {
  // The dosage rows show the ranges at work: "11" exceeds the 10 tablets or capsules allowed and
  // leaves only ml, and "600 ml" exceeds 500 and leaves nothing.
  it.each<[EngineName, string, string]>([
    ['frequency', 'bd', 'Twice a day (BD)'],
    ['frequency', '2x daily', 'Twice a day (BD)'],
    ['frequency', 'every 2 days', 'Every other day (EOD)'],
    [
      'frequency',
      '1',
      'Slot: 1-0-0, 1-0-1, 1-1-1, 1-1-0, 1-1-1-1, 0-0-1, 0-1-0, 0-1-1 | Times a: Once a day (OD), Once a week' +
        ' | Every: Every hour, Every 12 hours',
    ],
    ['frequency', '5', 'Times a: Five times a day | Every: Every 5 hours'],
    ['frequency', '7', 'Every 7 hours'],
    ['frequency', 'q6', 'Every 6 hours, Every 6 days'],
    ['frequency', '1-0-1', '1-0-1'],
    ['frequency', '1/0', '1-0-0, 1-0-1'],
    ['frequency', '0-0-0', ''],
    ['frequency', '0000', '0-0-0-0'],
    ['frequency', 'night', 'Slot: 0-0-1, 1-0-1 | Every: Every 2 weeks | Time of day: At bedtime (HS)'],
    ['frequency', '1-2 hourly', ''],
    ['frequency', '3/day', ''],
    ['duration', '5', 'Days: 5 days | Weeks: 5 weeks | Months: 5 months'],
    ['duration', '2 years', '2 years'],
    ['duration', '181 days', ''],
    ['duration', 'stat', 'Single dose'],
    [
      'general',
      '1/2',
      'Tablet: ½ tablet, 1½ tablets | Capsule: ½ capsule | Liquid: ½ tea spoon | Respule: ½ respule' +
        ' | Injection: 0.5 ml | Sachet: ½ sachet | Suppository: ½ suppository | Patch: ½ patch',
    ],
    ['liquid', '1/2', '0.5 ml, ½ tea spoon'],
    ['general', '11', '11 ml'],
    ['tablet', '11', ''],
    ['injection', '10', '10 units, 10 IU, 10 ml'],
    ['general', '600 ml', ''],
  ])('%s offers options for "%s"', (engine, text, expected) => expect(offered(engine, text)).toBe(expected))

  it('offers the defaults while nothing is typed', () => {
    expect(offered('tablet', ' ')).toBe('½ tablet, 1 tablet, 1½ tablets, 2 tablets')
  })
})

describe('committed text', () => {
  // "1 1/2" first becomes "1 ½", then 1 + 0.5, and is written "1½ tablets". For a liquid "1/2"
  // turns into "0.5 ml", because ml is written without glyphs.
  it.each<[EngineName, string, string]>([
    ['frequency', 'B.I.D', 'Twice a day (BD)'],
    ['frequency', 'q6', 'Every 6 hours'],
    ['frequency', '1 0 1', '1-0-1'],
    ['frequency', '3 times per week', '3 times a week'],
    ['duration', 'for 10 days', '10 days'],
    ['duration', '5d', '5 days'],
    ['tablet', '1/2', '½ tablet'],
    ['tablet', '1 1/2', '1½ tablets'],
    ['tablet', '1.5 tab', '1½ tablets'],
    ['tablet', '2 tsp', '2 tea spoons'],
    ['liquid', '1/2', '0.5 ml'],
    ['liquid', '0.25 ml', '0.25 ml'],
    ['general', 'tab', '1 tablet'],
    ['general', '2 pessaries', '2 pessaries'],
    ['injection', '10u', '10 units'],
    ['drops', '1', '1 drop'],
  ])('%s rewrites "%s" as "%s"', (engine, text, label) => expect(engines[engine].normalize(text)).toBe(label))

  // The reasons differ: "12 tab" is above the unit's maximum, "5" for a tablet and "250" for a
  // liquid are above bareMaximum, "0.5" may be a strength, and "1" for oral drops has two possible
  // units. "10 IU" stays because it is already written as its label.
  it.each<[EngineName, string[]]>([
    ['frequency', ['1', '1/0', '1-2 hourly', '2-4 hourly', 'q2–4h', '1 to 2 hourly', '0-0-10', '10-0-0']],
    ['duration', ['5', '1-2 months', '1~4 days', '2 — 1 days']],
    [
      'liquid',
      [
        '1-5 ml',
        '1 - 0 ml',
        '1,5 ml',
        '.5 ml',
        '(.5 ml)',
        '-.5 ml',
        '1 5 ml',
        '<5 ml',
        '5 ml+',
        '5 ml दो बार',
        '250',
      ],
    ],
    ['injection', ['10', '2.5', '10 IU', '1/2']],
    ['tablet', ['12 tab', '1-2 tab', '11/2', '5', '0.5']],
    ['respule', ['2.5', '5']],
    ['oralDrops', ['0.6', '1']],
  ])('%s leaves ranges and ambiguous text as typed', (engine, texts) => {
    // map calls normalize detached from its engine, so it must work without "this".
    expect(texts.map(engines[engine].normalize)).toEqual(texts)
  })
})

// "Cough syrup" shows that a form found in the name wins over the unit in the medicine's details.
// For "Lantus 100 IU/ml" the name tells nothing, so the vial in the details decides, and without
// details the form is undefined.
it.each([
  ['tablet', 'Paracetamol', 'tablet'],
  ['tablet', 'Cough syrup', 'liquid'],
  ['vial', 'Lantus 100 IU/ml', 'injection'],
  ['', 'Lantus 100 IU/ml', undefined],
  ['', 'Paracetamol 250 mg/5 ml', 'liquid'],
  ['', 'Eye', 'drops'],
  ['', 'Ciprofloxacin 0.3% Eye Drops', 'drops'],
  ['', 'Paracetamol 100 mg/ml Drops', 'oralDrops'],
  ['', 'Paracetamol', undefined],
])('reads the dosage form of medicine "%s" named "%s"', (id, name, form) => {
  // The third cell names a syrup on purpose: it must not influence the result, so plain
  // "Paracetamol" still has no form.
  expect(rowDosageForm([id, name, 'Syrup that stood here before'].join(UNIT_SEPARATOR))).toBe(form)
})
