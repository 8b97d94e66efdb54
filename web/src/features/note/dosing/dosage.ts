/*
 * Builds the engines that suggest and normalise dosages, one for each form and one for all of
 * them. Each combines the fixed labels of the table with dosageRules, which makes labels for other
 * amounts, and turns typed fractions into glyphs. Engines are built on first use and then shared.
 */
import { DOSAGE_FORMS, type DosageForm, type DosageFormSpec } from './dosage-forms'
import { DOSAGE_UNITS, formatUnitAmount, fractions } from './dosage-units'
import {
  createOptionEngine,
  entriesOf,
  ruleResult,
  type OptionEngine,
  type RuleResult,
} from './option-engine'

const allForms = Object.keys(DOSAGE_FORMS) as DosageForm[]

export const GENERAL_DOSAGE_DEFAULTS = [
  ...DOSAGE_FORMS.tablet.defaults,
  ...DOSAGE_FORMS.capsule.defaults,
  '5 ml',
  '10 ml',
  '15 ml',
  ...DOSAGE_FORMS.inhaler.defaults,
]

const generalUnits = [DOSAGE_UNITS.tablet, DOSAGE_UNITS.capsule, DOSAGE_UNITS.ml]

function dosageRules(
  query: string,
  { units: formUnits, bareMaximum = Infinity }: Pick<DosageFormSpec, 'units' | 'bareMaximum'>,
): RuleResult | undefined {
  // The whole query must fit: "1-5 ml" doesn't, and all parts are then undefined.
  const [, number, glyph, word] = /^(\d{1,3}(?:\.\d\d?)?)? ?([¼½¾])? ?([a-z]*)$/.exec(query) ?? []
  if (!number && !glyph) return undefined
  const value = Number(number ?? 0) + (fractions.find((fraction) => fraction.glyph === glyph)?.value ?? 0)
  // A typed word overrides the form's units, so "2 tsp" gives "2 tea spoons" for a tablet too. An
  // unknown word leaves no unit.
  const units = word ? Object.values(DOSAGE_UNITS).filter(({ words }) => words.includes(word)) : formUnits
  // Tablets are typed as "1/2". "0.5" may be the strength, as for alprazolam
  const mayBeStrength = value > bareMaximum || (units[0] !== DOSAGE_UNITS.ml && number?.includes('.'))
  const isClear = units.length === 1 && (!!word || !mayBeStrength)
  // Units whose range is exceeded yield undefined: of the general units, "11" leaves only "11 ml".
  return ruleResult(isClear, ...units.map((unit) => formatUnitAmount(value, unit)))
}

function generalFamilyOf(label: string): DosageForm {
  if (/\b(ml|spoons?)$/.test(label)) return 'liquid'
  if (/\b(units?|IU)$/.test(label)) return 'injection'
  return /capsules?$/.test(label) ? 'capsule' : 'tablet'
}

function createDosageEngine(form: DosageForm | undefined): OptionEngine {
  const entries = (form ? [form] : allForms).flatMap((key) => entriesOf(key, DOSAGE_FORMS[key].aliases))
  // Forms share labels, such as "1 ml" of liquid and injection. The first form in display order
  // keeps the label.
  return createOptionEngine({
    entries: entries.filter(
      ({ label }, index) => entries.findIndex((entry) => entry.label === label) === index,
    ),
    familyOrder: allForms,
    familyLabel: Object.fromEntries(allForms.map((key) => [key, DOSAGE_FORMS[key].heading])),
    defaults: form ? DOSAGE_FORMS[form].defaults : GENERAL_DOSAGE_DEFAULTS,
    rules: (query) => dosageRules(query, form ? DOSAGE_FORMS[form] : { units: generalUnits }),
    inferFamily: (label) => form ?? generalFamilyOf(label),
    rewriteQuery: (query) => fractions.reduce((text, { typed, glyph }) => text.replace(typed, glyph), query),
  })
}

const engines = new Map<DosageForm | 'general', OptionEngine>()

/** Without a form, returns the engine that covers all forms. */
export function dosageEngineFor(form?: DosageForm): OptionEngine {
  const key = form ?? 'general'
  if (!engines.has(key)) engines.set(key, createDosageEngine(form))
  return engines.get(key)!
}
