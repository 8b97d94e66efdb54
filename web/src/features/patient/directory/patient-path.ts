import { PATIENT_PATH } from './config'
import { PatientDirectoryValidationError } from './errors'

/** The path of one patient. Dots survive encoding, and "." or ".." would address another resource. */
export function patientPath(id: string): string {
  if (/^\.{0,2}$/.test(id)) throw new PatientDirectoryValidationError(`"${id}" is not a patient id`)
  return `${PATIENT_PATH}/${encodeURIComponent(id)}`
}
