/*
 * Finds the specialities whose names contain the typed text, ignoring case, and returns them in
 * the shape that a picker's `search` gives. The options have no id, only a label.
 */
import type { PickerResult } from './table-config'

const COMMON_SPECIALITIES = [
  'Cardiology',
  'Dentistry',
  'Dermatology',
  'Dietetics',
  'Endocrinology',
  'ENT',
  'Gastroenterology',
  'General Medicine',
  'General Surgery',
  'Gynaecology',
  'Haematology',
  'Nephrology',
  'Neurology',
  'Neurosurgery',
  'Obstetrics',
  'Oncology',
  'Ophthalmology',
  'Orthopaedics',
  'Paediatrics',
  'Physiotherapy',
  'Psychiatry',
  'Pulmonology',
  'Radiology',
  'Rheumatology',
  'Urology',
]

export function searchSpecialities(query: string): PickerResult {
  const wanted = query.trim().toLowerCase()
  // Every name contains the empty string, so an empty query lists them all.
  const matches = COMMON_SPECIALITIES.filter((name) => name.toLowerCase().includes(wanted))
  return {
    ...(!wanted && { heading: 'Common specialities' }),
    options: matches.map((label) => ({ id: '', label })),
  }
}
