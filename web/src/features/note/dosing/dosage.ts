import { DOSAGE_FORMS, type DosageForm } from './dosage-forms'
import { DOSAGE_UNITS, formatUnitAmount, fractions, type DosageUnit } from './dosage-units'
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

function dosageRules(query: string, formUnit: DosageUnit | undefined): RuleResult | undefined {
  const [, number, glyph, word] = /^(\d{1,3}(?:\.\d\d?)?)? ?([¼½¾])? ?([a-z]*)$/.exec(query) ?? []
  if (!number && !glyph) return undefined
  const value = Number(number ?? 0) + (fractions.find((fraction) => fraction.glyph === glyph)?.value ?? 0)
  const unit = word ? Object.values(DOSAGE_UNITS).find(({ words }) => words.includes(word)) : formUnit
  if (unit) return ruleResult(true, formatUnitAmount(value, unit))
  if (word) return undefined
  const { tablet, capsule, ml } = DOSAGE_UNITS
  return ruleResult(false, ...[tablet, capsule, ml].map((usual) => formatUnitAmount(value, usual)))
}

function generalFamilyOf(label: string): DosageForm {
  if (/\b(ml|spoons?)$/.test(label)) return 'liquid'
  return /capsules?$/.test(label) ? 'capsule' : 'tablet'
}

function createDosageEngine(form: DosageForm | undefined): OptionEngine {
  const entries = (form ? [form] : allForms).flatMap((key) => entriesOf(key, DOSAGE_FORMS[key].aliases))
  return createOptionEngine({
    entries: entries.filter(
      ({ label }, index) => entries.findIndex((entry) => entry.label === label) === index,
    ),
    familyOrder: allForms,
    familyLabel: Object.fromEntries(allForms.map((key) => [key, DOSAGE_FORMS[key].heading])),
    defaults: form ? DOSAGE_FORMS[form].defaults : GENERAL_DOSAGE_DEFAULTS,
    rules: (query) => dosageRules(query, form && DOSAGE_FORMS[form].unit),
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
