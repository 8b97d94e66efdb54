import type { SessionPatient } from '@/core/store'

/** The patient details that are given to the assistant. An unknown age is stored as 0, and would read as a newborn's. */
export const patientSummary = (patient: SessionPatient | null | undefined) =>
  patient ? { name: patient.username, age: patient.age || undefined, sex: patient.biologicalSex } : null
