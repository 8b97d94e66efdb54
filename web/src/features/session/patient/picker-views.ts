/** What the picker needs only once it is opened. It brings the phone library along. */
export { AbhaPatientDialog } from './abha/abha-patient-dialog'
export { PatientFormView } from './form/patient-form-view'
export { linkPatient } from './patient-actions'
export { PatientSearchResults } from './search/patient-search-results'
