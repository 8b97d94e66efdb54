import type { SessionPatient } from '@/core/store'

/** The patient as the assistant is told about them. */
export const patientSummary = (patient: SessionPatient | null | undefined) =>
  patient ? { name: patient.username, age: patient.age, sex: patient.biologicalSex } : null
