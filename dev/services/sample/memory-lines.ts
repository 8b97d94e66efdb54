/*
 * Builds the sample doctor's memory lines from a compact table. Each call derives category,
 * source, id and last-seen time from a row, so the ages stay relative to the current time.
 */
import { clinicalNotesId } from './templates.ts'

export interface MemoryLine {
  id: string
  statement: string
  category: 'profile' | 'template'
  template_id: string | null
  source: 'doctor' | 'learned'
  times_seen: number
  /** Epoch seconds. */
  last_seen: string
}

/**
 * A null template yields a 'profile' line, and a count of 0 yields source 'doctor'; other counts
 * yield 'learned'.
 */
const lines: [statement: string, template: string | null, timesSeen: number, daysAgo: number][] = [
  ['Writes generic names of medicines, with the strength after the name.', null, 14, 1],
  ['Gives follow-up intervals in days, not as dates.', null, 6, 3],
  ['Use British spelling.', null, 0, 20],
  ['Lists allergies first, even when there are none.', clinicalNotesId, 9, 2],
  ['Keep advice to five short points in plain language.', 'sample-patient-summary', 0, 9],
]

/**
 * Ids follow row position, so inserting a row renumbers those after it.
 */
export const sampleMemoryLines = (): MemoryLine[] =>
  lines.map(([statement, template_id, times_seen, daysAgo], index) => ({
    id: `sample-memory-${index + 1}`,
    statement,
    category: template_id ? 'template' : 'profile',
    template_id,
    source: times_seen ? 'learned' : 'doctor',
    times_seen,
    last_seen: String(Math.floor(Date.now() / 1000) - daysAgo * 86_400),
  }))
