export { toSessionPatient } from './session-patient'
export { PatientPicker, type PatientPickerProps } from './patient-picker'
