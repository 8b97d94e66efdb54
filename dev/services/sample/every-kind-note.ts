// The sample consultation, extended to hold a section of every kind. For the gallery and for tests.

import { headers, noteSections } from './note-sections.ts'

/**
 * The payload's shape depends on `kind`. The medical history and the table bring their own
 * `headers`, whose keys must match the keys in their rows; the admission has no rows at all. Some
 * cells are left out on purpose to show gaps, such as `since` for the family history. In the lab
 * results, `out_of_range` holds a word such as "High" and not a boolean, and values are strings.
 */
const furtherSections = [
  {
    key: 'medical-history',
    display_name: 'Medical History',
    kind: 'PATIENT_MEDICAL_HISTORY',
    payload: {
      headers: headers({ condition: 'Condition', category: 'Category', since: 'Since' }),
      rows: [
        { condition: 'Hypertension', category: 'condition', since: '6 Years' },
        { condition: 'Type 2 diabetes', category: 'family_history' },
      ],
    },
  },
  {
    key: 'lab-results',
    display_name: 'Lab Results',
    kind: 'LAB_RESULTS',
    payload: {
      rows: [
        {
          test_name: 'Haemoglobin',
          value: '13.8',
          unit: 'g/dL',
          reference_range: '13-17',
          out_of_range: 'Normal',
        },
        { test_name: 'CRP', value: '14', unit: 'mg/L', reference_range: '<5', out_of_range: 'High' },
      ],
    },
  },
  {
    key: 'investigations',
    display_name: 'Lab Investigations',
    kind: 'LAB_INVESTIGATIONS',
    payload: {
      rows: [
        { investigation: 'Complete blood count', test_on: 'In 3 days', remarks: 'If the fever goes on' },
      ],
      ai_suggestions: [{ investigation: 'Chest X-ray', test_on: 'Today' }],
    },
  },
  {
    key: 'procedures',
    display_name: 'Past Procedures',
    kind: 'PROCEDURES',
    payload: { rows: [{ procedure_name: 'Appendectomy', timing: '2009', note: 'Uneventful' }] },
  },
  {
    key: 'home-readings',
    display_name: 'Home Readings',
    kind: 'TABLE',
    payload: {
      headers: headers({ day: 'Day', temperature: 'Temperature' }),
      rows: [
        { day: 'Monday', temperature: '101 °F' },
        { day: 'Tuesday', temperature: '100.2 °F' },
      ],
    },
  },
  {
    key: 'referral',
    display_name: 'Referral',
    kind: 'REFERRAL',
    payload: {
      rows: [
        {
          referred_to: 'Dr Sample Rao',
          specialty: 'ENT',
          place_id: 'sample-place',
          notes: 'If the throat stays sore',
        },
      ],
    },
  },
  {
    key: 'admission',
    display_name: 'IP Admission',
    kind: 'IP_ADMISSION',
    payload: { recommended: false, procedures: [{ procedure: 'Nebulisation' }], notes: 'Only if SpO2 <92%' },
  },
] as const

/**
 * `order` is the place in the joined list, so the sections of the consultation come first and
 * "medical-history" follows right after them. Inserting a section shifts the order of those behind
 * it. The spread comes first, so the order, status and edit flag set here win over any that a
 * section already has. `as const` keeps the state's type at the literal "ready" instead of
 * widening it to string.
 */
export const everyKindSections = [...noteSections, ...furtherSections].map((section, order) => ({
  ...section,
  order,
  status: { state: 'ready' as const, error: null },
  edited_by_user: false,
}))
