import { getProfilesHost } from '@/core/hosts'
import { apiFetch } from '@/core/request'
import type { PatientRecord } from '@/core/store'
import { ageFromDob } from './age'

export interface PatientInfo {
  oid: string
  wid: string | undefined
  gender: 'M' | 'F' | 'O'
  dob: string | undefined
  firstName: string | undefined
  fullName: string | undefined
  isAgeApproximate: boolean | undefined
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
  const requests: Promise<PatientRecord[]>[] = []
  for (let start = 0; start < distinct.length; start += OIDS_PER_REQUEST)
    requests.push(fetchBatch(distinct.slice(start, start + OIDS_PER_REQUEST)))
  return (await Promise.all(requests)).flat().map(toPatientInfo)
}

async function fetchBatch(oids: string[]): Promise<PatientRecord[]> {
  const list = encodeURIComponent(oids.join(','))
  const response = await apiFetch(
    `${getProfilesHost()}/profiles/v1/patient/bulk?oid_list=${list}&flatten=true`,
    { headers: { 'Content-Type': 'application/json' } },
  )
  const patients = response.ok ? ((await response.json()) ?? []) : null
  if (!Array.isArray(patients)) throw new Error('Failed to fetch patient info')
  return patients as PatientRecord[]
}

const toPatientInfo = (record: PatientRecord): PatientInfo => ({
  oid: record.oid,
  wid: record.wid,
  gender: record.gen === 'F' || record.gen === 'O' ? record.gen : 'M',
  dob: record.dob,
  firstName: record.fn,
  fullName: record.fln,
  isAgeApproximate: record.is_age,
  age: ageFromDob(record.dob),
  mobile: record.mobile,
  ccd: record.ccd,
  uhid: record.username,
})
