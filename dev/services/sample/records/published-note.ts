// A note that the scribe published for Ravi. The records service lists it under the id that the voice API knows it by.

export const publishedNote = { id: 'sample-published-note', name: 'Clinical Notes', daysAgo: 75 }

/**
 * The smallest block of the document. List items wrap their text in one as well, so an item holds
 * a block and never bare text.
 */
const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })

/**
 * Each argument becomes one item, in the order given.
 */
const list = (...items: string[]) => ({
  type: 'bulletList',
  content: items.map((item) => ({ type: 'listItem', content: [paragraph(item)] })),
})

/**
 * Each row keeps its values in attrs and has no content of its own.
 */
const medications = {
  type: 'medicationTable',
  attrs: {
    sectionKey: 'medications',
    hiddenColumns: ['suggestions', 'raw_name', 'strength', 'timing', 'route', 'quantity', 'notes'],
  },
  content: [
    { drug_name: 'Paracetamol 650 mg Tablet', dosage: '1 tablet', frequency: '1-1-1', duration: '5 days' },
    { drug_name: 'Amlodipine 5 mg Tablet', dosage: '1 tablet', frequency: '1-0-0', duration: '3 months' },
  ].map((attrs) => ({ type: 'medicationRow', attrs })),
}

/**
 * Entries are [displayName, kind, block]. With "as const" they stay tuples, so the destructuring
 * below gets a type for each position.
 */
const sections = [
  [
    'History',
    'NARRATIVE',
    paragraph('Low back pain for four days, after lifting a box. No pain in the legs.'),
  ],
  ['Medications', 'MEDICATION_TABLE', medications],
  ['Advice', 'LIST', list('Stay active', 'No heavy lifting for two weeks')],
] as const

/**
 * A section's place in the array becomes its order: History 0, Medications 1, Advice 2. The
 * lower-cased name becomes its key, so renaming "Medications" would part it from the sectionKey in
 * the table's attrs.
 */
export const publishedNoteJson = {
  type: 'doc',
  content: [
    ...sections.map(([displayName, kind, block], order) => ({
      type: 'sectionBlock',
      attrs: { sectionKey: displayName.toLowerCase(), displayName, kind, order, statusState: 'ready' },
      content: [block],
    })),
    paragraph('Gave the leaflet on back exercises.'),
  ],
}
