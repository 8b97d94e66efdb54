// The sample consultation as the note agent sends it: the clinical note's sections, each in the kind that fits it.

import noteBlocks from './note-blocks.json' with { type: 'json' }

/**
 * Turns a map of keys and labels into column descriptors, in the order in which the keys are
 * written. Each key has to equal the property name used in the rows: `finding` in the headers
 * picks `finding` in a row, while the label is only the text shown. A row may leave a column out,
 * as the Chest finding does with `detail`.
 */
export const headers = (labels: Record<string, string>) =>
  Object.entries(labels).map(([key, label]) => ({ key, label, type: 'text' }))

/**
 * Array position becomes each section's `order`, so moving an entry changes the order of the note.
 * The display name does double duty: it is the label, and it is also the heading that
 * sectionsNamedIn looks for in the markdown, so renaming one here means renaming the heading there
 * too. The key ties the section to its blocks in note-blocks.json through `sectionKey`.
 */
const sections = [
  {
    // "symptom" in a list's key makes its items symptoms with details
    key: 'symptoms',
    display_name: 'Chief Complaints',
    kind: 'LIST',
    payload: {
      items: [
        '**Dry cough** (Since: 5 days)',
        '**Fever** (Since: 2 days; Note: up to 101 °F, better after paracetamol)',
        'Sore throat',
        'Tiredness',
      ],
    },
  },
  {
    key: 'history',
    display_name: 'History',
    kind: 'NARRATIVE',
    payload: { markdown: 'Known **hypertension**. No breathlessness, chest pain or blood in the sputum.' },
  },
  {
    key: 'allergies',
    display_name: 'Allergies',
    kind: 'PATIENT_MEDICAL_HISTORY',
    payload: {
      headers: headers({ condition: 'Condition', category: 'Category', reaction: 'Reaction' }),
      rows: [{ condition: 'Amoxicillin', category: 'drug_allergy', reaction: 'Rash' }],
    },
  },
  {
    key: 'current-medication',
    display_name: 'Current Medication',
    kind: 'KEY_VALUE',
    payload: { items: [{ key: 'Amlodipine 5 mg', value: 'once a day in the morning' }] },
  },
  {
    key: 'examination',
    display_name: 'Examination',
    kind: 'EXAMINATION_FINDINGS',
    payload: {
      headers: headers({ finding: 'Finding', status: 'Status', detail: 'Detail' }),
      rows: [
        { finding: 'Throat', status: 'Red', detail: 'No pus on the tonsils' },
        { finding: 'Chest', status: 'Clear' },
      ],
    },
  },
  {
    key: 'vitals',
    display_name: 'Vitals',
    kind: 'VITAL_TABLE',
    payload: {
      headers: headers({ vital_name: 'Vital Sign', value: 'Value', unit: 'Unit' }),
      rows: [
        { vital_name: 'Temperature', value: '100.4', unit: '°F' },
        { vital_name: 'Pulse', value: '88', unit: '/min' },
        { vital_name: 'Blood pressure', value: '132/84', unit: 'mmHg' },
        { vital_name: 'SpO2', value: '98', unit: '%' },
      ],
    },
  },
  {
    key: 'diagnosis',
    display_name: 'Diagnosis',
    kind: 'DIAGNOSIS',
    payload: {
      headers: headers({ diagnosis: 'Diagnosis' }),
      rows: [
        {
          diagnosis: 'Viral upper respiratory tract infection',
          icd10_code: 'J06.9',
          icd10_name: 'Acute upper respiratory infection, unspecified',
        },
      ],
    },
  },
  {
    key: 'prescription',
    display_name: 'Prescription',
    kind: 'MEDICATION_TABLE',
    payload: {
      headers: headers({
        drug_name: 'Medicine',
        dosage: 'Dosage',
        frequency: 'Frequency',
        timing: 'Timing',
        duration: 'Duration',
        notes: 'Instructions',
      }),
      rows: [
        {
          drug_name: 'Paracetamol 650 mg',
          raw_name: 'paracetamol 650 milligrams',
          dosage: '1 tablet',
          frequency: 'Up to 3 times a day',
          timing: 'After meal',
          duration: '3 days',
          notes: 'For fever',
        },
        {
          drug_name: 'Amlodipine 5 mg',
          raw_name: 'amlodipine',
          dosage: '1 tablet',
          frequency: 'Once a day',
          timing: 'Morning',
          duration: 'Ongoing',
          notes: 'Go on as before',
        },
      ],
      ai_suggestions: [],
    },
  },
  {
    key: 'advice',
    display_name: 'Advice',
    kind: 'LIST',
    payload: { items: ['Gargle with warm salt water', 'Drink plenty, and rest'] },
  },
  {
    key: 'follow-up',
    display_name: 'Follow-up',
    kind: 'FOLLOW_UP',
    payload: {
      date: '',
      interval: 'In 3 days',
      notes: 'If the fever goes on. Come at once with breathlessness or chest pain.',
    },
  },
] as const

/**
 * Adds the fields that are the same for every section, and numbers them from 0: 'symptoms' gets 0,
 * 'vitals' 5 and 'follow-up' 9. The copy is shallow, so the payloads are still the objects held in
 * `sections`, and a caller that changed one would change it for every later reader.
 */
export const noteSections = sections.map((section, order) => ({
  ...section,
  order,
  status: { state: 'ready' as const, error: null },
  edited_by_user: false,
}))

/** The sections that belong to a note with this markdown. */
export const sectionsNamedIn = (markdown: string) =>
  noteSections.filter(({ display_name: name }) =>
    markdown.includes(`## ${name === 'Vitals' ? 'Examination' : name}\n`),
  )

/** The same note as the editor stores it. The editor's schema test keeps note-blocks.json up to date. */
export function editorDocumentFor(markdown: string) {
  // The headings decide which keys are kept. Vitals has no heading of its own to match: it comes
  // along whenever '## Examination' is there. A heading counts only with a line break right after
  // it. The string[] annotation widens the literal keys, so that `includes` accepts the plain
  // strings from the JSON.
  const keys: string[] = sectionsNamedIn(markdown).map(({ key }) => key)
  // Blocks keep the order of the JSON file, not that of the headings in the markdown, and several
  // blocks may share one section key. Markdown without a known heading gives a document with empty
  // content.
  return { type: 'doc', content: noteBlocks.filter(({ attrs }) => keys.includes(attrs.sectionKey)) }
}
