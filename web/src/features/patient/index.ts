export { toSessionPatient } from './session-patient'
