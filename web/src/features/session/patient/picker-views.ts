/** What the picker needs only once it is opened. It imports the phone library. */
export { AbhaPatientDialog } from './abha/abha-patient-dialog'
export { PatientFormView } from './form/patient-form-view'
export { linkPatient } from './patient-actions'
export { PatientSearchResults } from './search/patient-search-results'
