import { useEffect, useState } from 'react'
import { fieldText } from '@common/outside-data.ts'
import { singleFlightByKey } from '@common/single-flight.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { useAppStore, type PatientRecord, type SessionPatient } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { ageFromDob } from './age'
import { fullNameOf } from './patient-display'
import { withPatientDirectory } from './with-patient-directory'

interface PatientProfile extends SessionPatient {
  /** Other directory entries of the same person, whose medical records belong together. */
  linkedPatientIds: string[]
}

/** Mind the two meanings of "username": the display name in a session, the UHID in the directory. */
export const fromDirectoryRecord = (record: PatientRecord): SessionPatient => ({
  oid: record.oid,
  username: fullNameOf(record),
  age: ageFromDob(record.dob),
  biologicalSex: fieldText(record.gen),
  mobile: fieldText(record.mobile) || undefined,
  ccd: fieldText(record.ccd) || undefined,
  email: record.email,
  uhid: fieldText(record.username) || undefined,
})

/** Reads a patient from the directory, and brings the store's copy up to date. */
async function readPatient(oid: string, label: string): Promise<PatientRecord> {
  const storedCopy = () => useAppStore.getState().patientsByOid[oid]
  const before = storedCopy()
  const response = await withPatientDirectory(
    useAppStore.getState().workspaceID,
    ({ patients }) => patients.get(`${oid}?flatten=true`),
    label,
  )
  const record = { ...response, oid }
  const patient = fromDirectoryRecord(record)
  // A copy that was stored meanwhile comes from an edit, and is newer. One without a name would look like no patient.
  if (patient.username && storedCopy() === before) useAppStore.getState().setPatientByOid(oid, patient)
  return record
}

const reportFailure = (error: unknown, action: string) =>
  telemetry.error(error, { domain: 'api', component: 'morvane', extra: { action } })

/** The patient's current record in the directory. Null when it can't be read. */
export async function fetchPatientProfile(oid: string): Promise<PatientProfile | null> {
  try {
    const record = await readPatient(oid, 'get patient profile')
    return { ...fromDirectoryRecord(record), linkedPatientIds: record.extras?.link ?? [] }
  } catch (error) {
    reportFailure(error, 'get_patient_profile')
    return null
  }
}

const FIRST_RETRY_MS = 3000

/** Loads the profile afresh each time it is enabled, and tries again after a failure. Null until it has arrived. */
export function usePatientProfile(oid: string | undefined, enabled = true): PatientProfile | null {
  const [profile, setProfile] = useState<PatientProfile | null>(null)
  useEffect(() => {
    if (!enabled || !oid) return
    let isWanted = true
    let retry: ReturnType<typeof setTimeout> | undefined
    const load = async (retryMs: number) => {
      const loaded = await fetchPatientProfile(oid)
      if (!isWanted) return
      setProfile(loaded)
      if (!loaded) retry = setTimeout(() => void load(retryMs * 2), retryMs)
    }
    void load(FIRST_RETRY_MS)
    return () => {
      isWanted = false
      clearTimeout(retry)
      setProfile(null)
    }
  }, [oid, enabled])
  return enabled && profile?.oid === oid ? profile : null
}

/** Brings the store's copy of a patient up to date with the directory. Never throws. */
export const refreshPatientByOid = singleFlightByKey(async (oid: string) => {
  try {
    await readPatient(oid, 'get patient by oid')
  } catch (error) {
    reportFailure(error, 'get_patient_by_oid')
  }
})

const LOOKUP_LIMIT_MS = 2000

/** For work that the lookup must not hold up, such as a recording or a print. */
export const refreshPatientBriefly = (oid: string): Promise<void> =>
  withTimeLimit(LOOKUP_LIMIT_MS, () => refreshPatientByOid(oid)).catch(() => {})

/** The store's copy of a patient, loaded once for all callers. Null until then, and after a failure. */
export function usePatientByOid(oid: string | null | undefined, mayLoad = true): SessionPatient | null {
  const patient = useAppStore((state) => (oid && state.patientsByOid[oid]) || null)
  const workspaceId = useAppStore((state) => state.workspaceID)
  useEffect(() => {
    if (oid && !patient && workspaceId && mayLoad) void refreshPatientByOid(oid)
  }, [oid, patient, workspaceId, mayLoad])
  return patient
}
