/*
 * Builds made-up note sections of a fixed shape, so that each bench run works on the same content.
 */
import type { NoteSection } from '@/features/note/sections'

const sentence = 'Dry cough for five days with a mild **fever** in the evenings, and no breathlessness. '
const medicine = {
  drug_name: 'Paracetamol 650 mg Tablet',
  dosage: '1 tablet',
  frequency: '1-0-1',
  duration: '5 days',
}

/** Every sixth section is a table of 12 rows. A section arrives in five steps. */
export function sectionAt(order: number, step = 5): NoteSection {
  // Orders 3, 9, 15 and so on. A table grows through 3, 5, 8, 10 and 12 rows as step goes from 1
  // to 5, a text by one sentence a step.
  const isTable = order % 6 === 3
  return {
    key: `section-${order}`,
    display_name: `Section ${order}`,
    kind: isTable ? 'MEDICATION_TABLE' : 'NARRATIVE',
    order,
    status: { state: step < 5 ? 'extracting' : 'ready', error: null },
    payload: isTable
      ? { rows: Array.from({ length: Math.ceil((12 * step) / 5) }, () => medicine) }
      : { markdown: sentence.repeat(step) },
  }
}

export const longNote = (length: number) => ({
  sections: Array.from({ length }, (_, order) => sectionAt(order)),
})
