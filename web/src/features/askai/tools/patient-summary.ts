import { patientOfSession } from '@/features/patient'

/** The patient details that are given to the assistant. An unknown age is stored as 0, and would read as a newborn's. */
export function patientSummary(sessionId: string) {
  const patient = patientOfSession(sessionId)
  return patient && { name: patient.username, age: patient.age || undefined, sex: patient.biologicalSex }
}
