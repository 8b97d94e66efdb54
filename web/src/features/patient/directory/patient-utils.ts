/*
 * Offers helpers around a single patient record: some change it at the service, others check or
 * format it locally. The service calls build their address with `patientPath`, so an empty or
 * dots-only id rejects before anything is sent. Validation and formatting work on partial records
 * and send nothing.
 */
import { parseLocalDate } from '@common/local-day.ts'
import { ageFromDob } from '../age'
import type { PatientDirectoryHttpClient } from './http-client'
import { patientPath } from './patient-path'
import type { PatientFields } from './patients-api'

const BLOOD_GROUPS = ['A+', 'A-', 'B+', 'B-', 'AB+', 'AB-', 'O+', 'O-']

export class PatientUtils {
  private readonly http: PatientDirectoryHttpClient

  constructor(http: PatientDirectoryHttpClient) {
    this.http = http
  }

  async removeFields(oid: string, fields: string[] | { fields: string[] }): Promise<unknown> {
    // A bare array is wrapped, so `['email']` and `{ fields: ['email'] }` send the same body.
    const body = Array.isArray(fields) ? { fields } : fields
    return (await this.http.patch(`${patientPath(oid)}/remove-fields`, body)).data
  }

  async archive(oid: string): Promise<unknown> {
    const body = { arc: true, u_ate: Math.floor(Date.now() / 1000) }
    return (await this.http.patch(patientPath(oid), body)).data
  }

  async unarchive(oid: string): Promise<unknown> {
    return (await this.http.patch(`${patientPath(oid)}/unarchive`, {})).data
  }

  /** With `partial`, only the fields that are present are checked. */
  validatePatientData(patient: PatientFields, partial = false): { isValid: boolean; errors: string[] } {
    const { oid, wid, gen, dob, fn, mn, ln, fln, bg, email, mobile, ccd } = patient
    const isDobWellFormed = /^\d{4}-\d{2}-\d{2}$/.test(dob ?? '')
    // Each rule yields its message or a falsy value, and the filter keeps the messages, so all
    // problems are reported at once and in this order. A `dob` gets at most one of its messages:
    // "2024-2-3" fails the format and is not tested as a date. With `partial`, an empty string
    // passes like a missing field.
    const errors = [
      !partial && !oid && 'oid is required',
      !partial && !wid && 'wid is required',
      !partial && !gen && 'gen is required',
      !partial && !dob && 'dob is required',
      !partial && !(fn || mn || ln || fln) && 'At least one name field (fn, mn, ln, or fln) is required',
      gen && !['M', 'F', 'O'].includes(gen) && 'gen must be M, F, or O',
      bg && !BLOOD_GROUPS.includes(bg) && 'bg must be a valid blood group (A+, A-, B+, B-, AB+, AB-, O+, O-)',
      dob && !isDobWellFormed && 'dob must be in YYYY-MM-DD format',
      isDobWellFormed && !parseLocalDate(dob) && 'dob must be a valid date',
      email && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email) && 'email must be a valid email address',
      mobile && !/^\d{6,15}$/.test(mobile) && 'mobile must be 6-15 digits without country code',
      ccd && !/^\+\d{1,4}$/.test(ccd) && 'ccd must be a valid country code starting with +',
    ].filter((error): error is string => Boolean(error))
    return { isValid: errors.length === 0, errors }
  }

  formatPatientDisplay(patient: PatientFields) {
    const { oid, s, fn, mn, ln, fln, dob, mobile, ccd, email, username } = patient
    return {
      fullName: fln || [s, fn, mn, ln].filter(Boolean).join(' ') || 'N/A',
      contact: [mobile && `${ccd ?? ''}${mobile}`, email].filter(Boolean).join(' | ') || 'N/A',
      ...(dob && { age: ageFromDob(dob) }),
      displayId: username || oid,
    }
  }
}
