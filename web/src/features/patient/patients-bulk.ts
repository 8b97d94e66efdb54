/*
 * Looks up many patients by oid in parallel batches and maps the loosely typed answers to
 * PatientInfo. Duplicates are removed before batching, and one failed batch fails the whole
 * lookup.
 */
import { fieldText, recordsOf, type OutsideRecord } from '@common/outside-data.ts'
import { getProfilesHost } from '@/core/hosts'
import { apiFetch } from '@/core/request'
import { ageFromDob } from './age'

export interface PatientInfo {
  oid: string
  wid: string | undefined
  /**
   * Undefined for anything but these exact letters, a lower-case "m" included.
   */
  gender: 'M' | 'F' | 'O' | undefined
  dob: string | undefined
  firstName: string | undefined
  fullName: string | undefined
  isAgeApproximate: boolean | undefined
  /**
   * Also 0 when the date of birth is missing or unreadable, so 0 alone does not mean an infant.
   */
  age: number
  mobile: string | undefined
  /** The dial code, such as "+91". */
  ccd: string | undefined
  uhid: string | undefined
}

/** The oids travel in the URL, whose length servers limit. */
const OIDS_PER_REQUEST = 200

/** Looks up many patients at once. Unknown oids are missing from the result; a failed request throws. */
export async function fetchPatientsBulk(oids: readonly string[]): Promise<PatientInfo[]> {
  const distinct = [...new Set(oids)]
  const requests: Promise<OutsideRecord[]>[] = []
  // With 450 distinct oids, start takes the values 0, 200 and 400, and the last slice holds 50.
  // All requests start before any is awaited.
  for (let start = 0; start < distinct.length; start += OIDS_PER_REQUEST)
    requests.push(fetchBatch(distinct.slice(start, start + OIDS_PER_REQUEST)))
  // Promise.all keeps the order of the batches, whichever answers first.
  return (await Promise.all(requests)).flat().map(toPatientInfo)
}

async function fetchBatch(oids: string[]): Promise<OutsideRecord[]> {
  // Encoding keeps an "&" or "#" inside an oid from ending the parameter early.
  const list = encodeURIComponent(oids.join(','))
  const response = await apiFetch(
    `${getProfilesHost()}/profiles/v1/patient/bulk?oid_list=${list}&flatten=true`,
    { headers: { 'Content-Type': 'application/json' } },
  )
  // A null body counts as an empty list, while an HTTP error becomes null here and so shares the
  // throw below with a body that is no array.
  const patients = response.ok ? ((await response.json()) ?? []) : null
  if (!Array.isArray(patients)) throw new Error('Failed to fetch patient info')
  return recordsOf(patients)
}

const SEXES = ['M', 'F', 'O'] as const

function toPatientInfo(record: OutsideRecord): PatientInfo {
  const text = (key: string) => fieldText(record[key]) || undefined
  return {
    oid: fieldText(record['oid']),
    wid: text('wid'),
    gender: SEXES.find((sex) => sex === record['gen']),
    dob: text('dob'),
    firstName: text('fn'),
    fullName: text('fln'),
    isAgeApproximate: record['is_age'] === true,
    age: ageFromDob(text('dob')),
    mobile: text('mobile'),
    ccd: text('ccd'),
    uhid: text('username'),
  }
}
