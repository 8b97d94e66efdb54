/*
 * Collects the patients of recent sessions for the picker and brings their details up to date with
 * one bulk lookup. Failures are reported to telemetry and end in null or in the older details, so
 * callers needn't catch them.
 */
import { withAuthRetry } from '@/core/request'
import type { SessionPatient } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { fetchPatientsBulk, toSessionPatient } from '@/features/patient'
import { scribeService } from '@/features/recording/engine'

/**
 * More sessions than patients are read, since several may belong to one patient or have none.
 */
const SESSIONS_READ = 30
const MAX_PATIENTS = 4

/** Null when the history can't be read. */
export const loadRecentPatients = (): Promise<SessionPatient[] | null> =>
  readRecentPatients().catch((error: unknown) => {
    reportFailure(error, 'session_history')
    return null
  })

async function readRecentPatients(): Promise<SessionPatient[] | null> {
  const { ok, data } = await withAuthRetry(
    () => scribeService.getSessionHistory({ txn_count: SESSIONS_READ }),
    'get recent patients',
  )
  // An unsuccessful response also gives null, but without a report.
  if (!ok || !data) return null
  // Keeps the first session of each oid, in the order received: p1, p2, p1 becomes p1, p2. Cutting
  // to four comes last, so repeats don't use up places.
  const patients = data
    .flatMap((session) => toSessionPatient(session['patient_details'] as object | null) ?? [])
    .filter(({ oid }, index, all) => oid && all.findIndex((other) => other.oid === oid) === index)
    .slice(0, MAX_PATIENTS)
  // If the lookup fails, the patients are still offered with the details from their sessions.
  const current = await fetchPatientsBulk(patients.map(({ oid }) => oid)).catch((error: unknown) => {
    reportFailure(error, 'patient_bulk')
    return []
  })
  return patients.map((patient) => {
    const { fullName, gender, uhid, mobile, ccd, age } = current.find(({ oid }) => oid === patient.oid) ?? {}
    return {
      ...patient,
      // The front desk may have corrected them since the session
      username: fullName || patient.username,
      biologicalSex: gender || patient.biologicalSex,
      age: age || patient.age,
      uhid,
      mobile: mobile || patient.mobile,
      // Without its dial code a foreign number would be mistaken for an Indian one.
      ccd,
    }
  })
}

const reportFailure = (error: unknown, component: string) =>
  telemetry.error(error, { domain: 'api', component, extra: { action: 'recent_patients' } })
