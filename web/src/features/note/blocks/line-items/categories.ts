/*
 * Defines the categories of line item that a note can hold: diagnoses, symptoms, medical history
 * and allergies. Each definition ties a key to its wording, the details it offers and, where it
 * has them, a term search and the field that carries its code. The definitions go into one map,
 * which categoryOf reads, and an unregistered key gets a plain category built on the spot, so
 * callers always receive one. The small sub-label constants are shared objects, so an edit to one
 * of them reaches each category that lists it.
 */
import {
  searchAllergens,
  searchDiagnosisCatalogue,
  searchDiagnosisTerms,
  searchDrugAllergens,
  searchProceduresForDoctor,
  searchSymptomTerms,
  type TermSearch,
} from '../../catalogue'
import { loadPropertyGroups } from './property-groups'
import type { SubLabel } from './sub-labels'

/**
 * Only the key, label, noun and sub-labels are required. A flag that is left out counts as false,
 * and a category without a search or loader simply has none to call.
 */
export interface LineItemCategory {
  key: string
  label: string
  /** The word for one entry. */
  noun: string
  /**
   * The details offered without asking the catalogue. The list is empty for free entries and for
   * unregistered keys.
   */
  subLabels: readonly SubLabel[]
  /** Entries are plain lines, without details or a code. */
  free?: boolean
  /** The list stands alone in its section, and needs no label row. */
  unlabeled?: boolean
  /** Entries are expected to carry a catalogue code. */
  codified?: boolean
  /** The field of a payload's row that carries that code. */
  codeKey?: string
  /**
   * Can be absent even where entries carry details, as for lifestyle habits.
   */
  search?: TermSearch
  /** The details that the catalogue knows for one coded entry. */
  loadSubLabels?: (codeId: string) => Promise<SubLabel[]>
}

/**
 * The diagnosis and symptoms categories below take their keys from here, so that other code can
 * refer to them without repeating the text. The const assertion keeps the literal types.
 */
export const lineItemCategoryKeys = { diagnosis: 'diagnosis', symptoms: 'symptoms' } as const

/**
 * Builds pairs such as { singular: 'Day', plural: 'Days' }. The plural is formed by adding an "s",
 * so a unit with an irregular plural would need its own entry.
 */
const sinceUnits = ['Day', 'Week', 'Month', 'Year'].map((singular) => ({ singular, plural: `${singular}s` }))

/**
 * Answers whether the entry applies at all. Diagnoses don't use this one: they define their own
 * detail under the same key, with values such as "Confirmed" and "Ruled out".
 */
const status: SubLabel = { key: 'status', label: 'Status', values: ['Yes', 'No', 'Unknown'] }
/**
 * The units make this more than free text: an amount goes with a day, week, month or year. The
 * symptoms category has its own version under the same key, without units.
 */
const since: SubLabel = { key: 'since', label: 'Since', values: [], units: sinceUnits }
const severity: SubLabel = { key: 'severity', label: 'Severity', values: ['Mild', 'Moderate', 'Severe'] }
const note: SubLabel = { key: 'note', label: 'Note', values: [] }

/**
 * The order matters when a detail is typed without its label, because detailOf takes the first
 * sub-label that has the typed value. "Chronic" is both a status and a type, and status comes
 * first, so it becomes a Status. "3 days" matches a duration value directly, while "for 3 days"
 * matches none and reaches Duration through the time pattern as "3 days".
 */
export const diagnosisSubLabels: readonly SubLabel[] = [
  {
    key: 'duration',
    label: 'Duration',
    values: [
      '1 day',
      '3 days',
      '1 week',
      '2 weeks',
      '1 month',
      '3 months',
      '6 months',
      '1 year',
      '2 years',
      '5 years',
      'Since childhood',
    ],
  },
  {
    key: 'onset',
    label: 'Onset',
    values: ['Sudden', 'Gradual', 'Today', 'Yesterday', '2 days ago', '1 week ago'],
  },
  severity,
  { key: 'site', label: 'Site', values: ['Left', 'Right', 'Bilateral'] },
  { key: 'status', label: 'Status', values: ['Confirmed', 'Suspected', 'Resolved', 'Ruled out', 'Chronic'] },
  { key: 'type', label: 'Type', values: ['Acute', 'Chronic', 'Acute on chronic', 'Primary', 'Secondary'] },
  {
    key: 'stage',
    label: 'Stage',
    values: ['Stage 1', 'Stage 2', 'Stage 3', 'Stage 4', 'Grade I', 'Grade II', 'Grade III'],
  },
  note,
]

/**
 * Codes land in diagnosis_id, as they do for the conditions in the medical history, but the term
 * search is a different one.
 */
const diagnosisCategory: LineItemCategory = {
  key: lineItemCategoryKeys.diagnosis,
  label: 'Diagnosis',
  noun: 'diagnosis',
  unlabeled: true,
  codified: true,
  codeKey: 'diagnosis_id',
  search: searchDiagnosisTerms,
  // The loader takes a list of codes, so the single code is wrapped. A failed call yields an empty
  // list, not an error, and the details below remain to be offered.
  loadSubLabels: (codeId) => loadPropertyGroups({ diagnoses: [codeId] }),
  subLabels: diagnosisSubLabels,
}

/**
 * Has a search and a loader but isn't marked as codified, so isCodifiedCategory gives false for it
 * and no payload field is named for a code.
 */
const symptomsCategory: LineItemCategory = {
  key: lineItemCategoryKeys.symptoms,
  label: 'Symptoms',
  noun: 'symptom',
  unlabeled: true,
  search: searchSymptomTerms,
  loadSubLabels: (codeId) => loadPropertyGroups({ symptoms: [codeId] }),
  subLabels: [
    severity,
    { key: 'since', label: 'Since', values: [] },
    {
      key: 'type_of_pain',
      label: 'Type of pain',
      values: ['Throbbing pain', 'Burning pain', 'Shooting pain', 'Cramping pain', 'Dull pain'],
      multi: true,
    },
    {
      key: 'aggravating_factors',
      label: 'Aggravating factors',
      values: ['Food aggravates symptom', 'Movement aggravates symptom', 'Lying down aggravates symptom'],
      multi: true,
    },
    {
      key: 'relieving_factors',
      label: 'Relieving factors',
      values: ['Movement relieves symptom', 'Rest relieves symptom'],
      multi: true,
    },
    {
      key: 'clinical_course',
      label: 'Clinical course',
      values: ['Acute', 'Chronic', 'Acute-on-chronic', 'Seasonal'],
    },
    note,
  ],
}

/**
 * These keys are repeated in the medical history scope and in the rules that map a row's text to a
 * category. A key renamed only here would no longer be found under the old name, and categoryOf
 * would answer with its plain fallback: no search, no details and no code.
 */
const medicalHistoryCategories: readonly LineItemCategory[] = [
  {
    key: 'condition',
    label: 'Patient medical history',
    noun: 'condition',
    codified: true,
    codeKey: 'diagnosis_id',
    search: searchDiagnosisCatalogue,
    subLabels: [
      status,
      since,
      {
        key: 'control',
        label: 'Control',
        values: ['Well controlled', 'Partially controlled', 'Poorly controlled'],
      },
      note,
    ],
  },
  {
    key: 'family_history',
    label: 'Family history',
    noun: 'condition',
    codified: true,
    codeKey: 'diagnosis_id',
    search: searchDiagnosisCatalogue,
    subLabels: [
      status,
      {
        key: 'relation',
        label: 'Relation',
        values: ['Father', 'Mother', 'Brother', 'Sister', 'Son', 'Daughter', 'Grandfather', 'Grandmother'],
      },
      since,
      note,
    ],
  },
  { key: 'travel_history', label: 'Travel history', noun: 'entry', free: true, subLabels: [] },
  {
    key: 'lifestyle_habit',
    label: 'Lifestyle habits',
    noun: 'habit',
    subLabels: [
      status,
      {
        key: 'frequency',
        label: 'Frequency',
        values: ['Once a day', 'Twice a day', 'Once a week', 'Once a month', 'Occasionally'],
      },
      since,
      note,
    ],
  },
  { key: 'other_medical_history', label: 'Other medical history', noun: 'entry', free: true, subLabels: [] },
  {
    key: 'past_procedure',
    label: 'Past procedures',
    noun: 'procedure',
    codified: true,
    codeKey: 'procedure_id',
    search: searchProceduresForDoctor,
    subLabels: [since, note],
  },
]

/**
 * Because status is in the list, a bare "no" typed as a detail matches its "No" value and becomes
 * a Status. In a category without that value, such as past procedures, the same text is kept as a
 * Note.
 */
const allergySubLabels: readonly SubLabel[] = [
  status,
  since,
  {
    key: 'reaction',
    label: 'Reaction',
    values: ['Rash', 'Hives', 'Swelling', 'Breathlessness', 'Vomiting'],
    multi: true,
  },
  severity,
  note,
]

/**
 * The two kinds differ in their search and in the field for the code, medication_id against
 * allergy_id, which is why they are separate categories with the same details.
 */
const allergyCategories: readonly LineItemCategory[] = [
  {
    key: 'drug_allergy',
    label: 'Drug allergies',
    noun: 'drug',
    codified: true,
    codeKey: 'medication_id',
    search: searchDrugAllergens,
    subLabels: allergySubLabels,
  },
  {
    key: 'other_allergy',
    label: 'Other allergies',
    noun: 'allergen',
    codified: true,
    codeKey: 'allergy_id',
    search: searchAllergens,
    subLabels: allergySubLabels,
  },
]

/**
 * Keys must be unique across all the groups: with a duplicate, the later category would silently
 * replace the earlier one in the map.
 */
const lineItemCategoryRegistry = new Map(
  [diagnosisCategory, symptomsCategory, ...medicalHistoryCategories, ...allergyCategories].map((category) => [
    category.key,
    category,
  ]),
)

/** An unregistered key still gets a category, with a label derived from the key. */
export function categoryOf(key: string): LineItemCategory {
  const registered = lineItemCategoryRegistry.get(key)
  if (registered) return registered
  // Only the label is tidied, and the key is returned as it came. "eye_exam" gives the label "Eye
  // exam", while a key that is empty or made only of separators gives "Other".
  const words = key.replace(/[_-]+/g, ' ').trim() || 'Other'
  return { key, label: words.charAt(0).toUpperCase() + words.slice(1), noun: 'entry', subLabels: [] }
}

/**
 * Free entries are plain lines, so that flag wins even if a category is also marked as codified.
 * An unregistered key gives false, since the fallback sets neither flag.
 */
export function isCodifiedCategory(key: string): boolean {
  const { codified, free } = categoryOf(key)
  return !!codified && !free
}
