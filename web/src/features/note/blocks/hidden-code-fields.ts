/*
 * Tells code fields from visible ones by an exact list of keys, collects the filled ones from a
 * record, and reads such a collection back from a section's attributes.
 */
import { isRecord } from '@common/is-record.ts'

/** Catalogue and coding-system codes. They are kept with a section, but never shown. */
const hiddenCodeKeys = new Set([
  'nalvo_code',
  'nalvo_id',
  'nalvoId',
  'snomed_code',
  'snomed_id',
  'loinc_code',
  'icd10_code',
  'icd10_name',
  'diagnosis_id',
  'medication_id',
  'investigationId',
  'procedure_id',
  'service_id',
])

export function isHiddenCodeKey(key: string): boolean {
  return hiddenCodeKeys.has(key)
}

export function pickHiddenCodeFields(
  record: Record<string, unknown>,
  excluded: readonly string[] = [],
): Record<string, unknown> {
  // Null, undefined and '' are dropped, while 0 and false count as values and stay.
  return Object.fromEntries(
    Object.entries(record).filter(
      ([key, value]) => isHiddenCodeKey(key) && !excluded.includes(key) && (value ?? '') !== '',
    ),
  )
}

export function readHiddenFields(attrs?: Record<string, unknown>): Record<string, unknown> {
  return isRecord(attrs?.hiddenFields) ? attrs.hiddenFields : {}
}
