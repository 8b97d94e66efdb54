import { retryOnce } from '@common/retry.ts'
import { withAuthRetry } from '@/core/request'
import { fetchPatientsBulk, toSessionPatient, type PatientInfo } from '@/features/patient'
import { scribeService, splitSessionDocuments } from '@/features/recording/engine'
import { withCountryCode } from '../patient-number'

/**
 * The patient of an appointment's session can be changed, and the prescription is then not for the appointment's. True if
 * a session belongs to somebody with another number, or if that can't be read.
 */
export async function mayBeForSomebodyElse(
  patient: PatientInfo,
  sessionIds: readonly string[],
): Promise<boolean> {
  try {
    const patients = sessionIds.map((id) => retryOnce(() => patientOf(id)))
    const oids = (await Promise.all(patients)).filter((oid) => oid !== null)
    const others = oids.filter((oid) => oid !== patient.oid)
    if (others.length === 0) return false
    const known = await retryOnce(() => fetchPatientsBulk(others))
    const numbers = others.map((oid) => numberOf(known.find((other) => other.oid === oid)))
    return numbers.some((number) => number !== numberOf(patient))
  } catch (error) {
    console.error("Could not read the patients of an appointment's sessions:", error)
    return true
  }
}

/** Null if the session has no patient, or nothing that a prescription could come from. */
async function patientOf(sessionId: string): Promise<string | null> {
  const { ok, data } = await withAuthRetry(
    () => scribeService.getSessionDetails(sessionId, false, 'v2'),
    'get session details for prescription',
  )
  if (!ok || !data) throw new Error(`Session ${sessionId} could not be read`)
  const { documents } = splitSessionDocuments(data['documents'])
  const isUnused = data['user_status'] === 'init' && documents.length === 0
  return isUnused ? null : (toSessionPatient(data['patient_details'])?.oid ?? null)
}

/** Ten bare digits are an Indian number, as for the host. */
const numberOf = (patient: PatientInfo | undefined) =>
  (patient ? withCountryCode(patient) : '').replace(/\D/g, '').replace(/^\d{10}$/, '91$&')
