export { ageFromDob, dobFromAge } from './age'
export type { PatientFields } from './directory/patients-api'
export { formatVisitLabel, fullNameOf, genderLetter, nameInitials, patientInitials } from './patient-display'
export {
  fetchPatientProfile,
  fromDirectoryRecord,
  refreshPatientBriefly,
  refreshPatientByOid,
  usePatientByOid,
  usePatientProfile,
} from './patient-profile'
export { fetchPatientsBulk, type PatientInfo } from './patients-bulk'
export { patientOfSession, toSessionPatient } from './session-patient'
export { withPatientDirectory } from './with-patient-directory'
