import type { SessionPatient } from '@/core/store'

/** The patient details that are given to the assistant. */
export const patientSummary = (patient: SessionPatient | null | undefined) =>
  patient ? { name: patient.username, age: patient.age, sex: patient.biologicalSex } : null
