// Catalogue searches that return autocomplete items. A failed search returns no items.

import type { ApiResult } from '@/core/request'
import { signedInDoctorId } from './call'
import {
  searchAllergies,
  searchDiagnoses,
  searchDrugs,
  searchDrugsAndLabs,
  searchLabTests,
  searchProcedures,
  searchSymptomsAndDiagnoses,
} from './medical-database'
import { fieldText, recordsOf, type OutsideRecord } from '@common/outside-data.ts'
import { suggestDoctors } from './voice-suggestions'

/**
 * Only `name` is required to have text. An entry without a usable id still becomes a result.
 */
export interface SearchResult {
  id: string
  name: string
  subtitle?: string
  units?: string[]
  /** Row attributes that choosing the result fills in. */
  fill?: Record<string, string>
  code?: { icd10_code?: string; icd10_name?: string }
}

/** The search of a table column. */
export type ColumnSearch = (
  query: string,
  doctorId: string | undefined,
  signal?: AbortSignal,
) => Promise<SearchResult[]>

/** A search on behalf of the signed-in doctor. */
export type TermSearch = (query: string, signal?: AbortSignal) => Promise<SearchResult[]>

/**
 * Turns a failure into undefined, which the default of `records` in `resultsOf` then turns into an
 * empty list.
 */
const dataOf = <T>(result: ApiResult<T>) => (result.ok ? result.data : undefined)

/**
 * What `more` returns is spread last, so it can replace the id or the name, as the doctor search
 * does with `doctor_id`. Entries without a name are dropped after that.
 */
function resultsOf(
  records: OutsideRecord[] = [],
  more?: (record: OutsideRecord) => Partial<SearchResult>,
): SearchResult[] {
  return records
    .map((record) => ({ id: fieldText(record.id), name: fieldText(record.name), ...more?.(record) }))
    .filter(({ name }) => name)
}

/**
 * Gives an empty object for a missing text, so that the spread adds no `subtitle` key at all.
 */
const subtitle = (text: unknown) => (fieldText(text) ? { subtitle: fieldText(text) } : {})

/**
 * A name 'Complete blood count' with the common name 'CBC' gets 'CBC' as its subtitle. If both are
 * the same, the subtitle would only repeat the name, so there is none.
 */
const commonName = ({ name, common_name }: OutsideRecord) =>
  common_name === name ? {} : subtitle(common_name)

/**
 * `code` is present even when both parts are missing, and is then an empty object. Spreading an
 * empty string adds no key.
 */
const icd10 = ({ icd10_code, icd10_name }: OutsideRecord) => ({
  code: {
    ...(fieldText(icd10_code) && { icd10_code: fieldText(icd10_code) }),
    ...(fieldText(icd10_name) && { icd10_name: fieldText(icd10_name) }),
  },
})

export const searchMedicines: ColumnSearch = async (q, docid, signal) =>
  resultsOf(dataOf(await searchDrugsAndLabs({ q, docid, signal }))?.drugs, (drug) =>
    subtitle(drug.generic_name),
  )

/**
 * Uses the same endpoint as the medicines, but asks for labs without custom entries and reads the
 * other list of the answer.
 */
export const searchLabInvestigations: ColumnSearch = async (q, docid, signal) => {
  const result = await searchDrugsAndLabs({ q, docid, signal, show_custom: false, s_type: 'lab' })
  return resultsOf(dataOf(result)?.lab_tests, commonName)
}

/**
 * `flatMap` removes the empty array that stands in for a unit without a name, so `units` holds
 * only names with text. It may be empty.
 */
export const searchLabResults: ColumnSearch = async (q, docid, signal) =>
  resultsOf(dataOf(await searchLabTests({ q, docid, signal })), (test) => ({
    ...commonName(test),
    units: recordsOf(test.all_units).flatMap(({ name }) => fieldText(name) || []),
  }))

export const searchProcedureNames: ColumnSearch = async (q, docid, signal) =>
  resultsOf(dataOf(await searchProcedures({ q, docid, signal })), commonName)

export const searchFindings: ColumnSearch = async (q, docid, signal) => {
  // Symptoms come before diagnoses, and an entry that is in both lists appears twice. After a
  // failure `found` is undefined and must not be spread, hence the check below.
  const found = dataOf(await searchSymptomsAndDiagnoses({ q, docid, signal }))
  return resultsOf(found && [...found.symptoms, ...found.diagnoses], commonName)
}

export const searchReferralDoctors: ColumnSearch = async (query, _doctorId, signal) => {
  const name = query.trim()
  // One letter, also with spaces around it, sends no request.
  if (name.length < 2) return []
  return resultsOf(dataOf(await suggestDoctors({ name, signal })), (doctor) => {
    const specialty = fieldText(doctor.specialization)
    // The specialty serves twice: as the subtitle, and as the `specialty` attribute that the
    // chosen row receives. Without one, neither key is set.
    return { id: fieldText(doctor.doctor_id), ...(specialty && { subtitle: specialty, fill: { specialty } }) }
  })
}

/**
 * The doctor's id is read at the time of each search, not when the module loads, so a later
 * sign-in is taken into account.
 */
const asDoctor = (q: string, signal?: AbortSignal) => ({ q, docid: signedInDoctorId(), signal })

export const searchProceduresForDoctor: TermSearch = (q, signal) =>
  searchProcedureNames(q, signedInDoctorId(), signal)

/**
 * The endpoint answers with symptoms and diagnoses together. This search keeps the diagnoses, and
 * the next one the symptoms.
 */
export const searchDiagnosisTerms: TermSearch = async (q, signal) =>
  resultsOf(dataOf(await searchSymptomsAndDiagnoses(asDoctor(q, signal)))?.diagnoses, icd10)

export const searchSymptomTerms: TermSearch = async (q, signal) =>
  resultsOf(dataOf(await searchSymptomsAndDiagnoses(asDoctor(q, signal)))?.symptoms, icd10)

export const searchDiagnosisCatalogue: TermSearch = async (q, signal) =>
  resultsOf(dataOf(await searchDiagnoses(asDoctor(q, signal))), icd10)

export const searchAllergens: TermSearch = async (q, signal) =>
  resultsOf(dataOf(await searchAllergies(asDoctor(q, signal))))

export const searchDrugAllergens: TermSearch = async (q, signal) =>
  resultsOf(dataOf(await searchDrugs(asDoctor(q, signal))))
