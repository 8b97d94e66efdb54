/*
 * Reads and writes single patients at the service and passes created and changed ones on to the
 * local mirror. The service comes first, and the mirror is touched only after its call has
 * succeeded. A mirror failure is logged and doesn't fail the call, because the service already
 * holds the change. `mirroredFields` cuts a record down to what the mirror keeps.
 */
import type { PatientRecord } from '@/core/store'
import { fullNameOf } from '../patient-display'
import { PATIENT_PATH } from './config'
import type { PatientDirectoryHttpClient } from './http-client'
import type { MinifiedPatient } from './mirror/profiles-db'
import { patientPath } from './patient-path'

export type PatientFields = Partial<PatientRecord>

/** Keeps the local mirror in sync with what was written to the service. */
interface WriteThrough {
  insert: (entry: MinifiedPatient) => Promise<void>
  merge: (oid: string, changes: Partial<MinifiedPatient>) => Promise<void>
}

const FLATTEN = '?flatten=true'

export class PatientsApi {
  private readonly http: PatientDirectoryHttpClient
  private readonly mirror: WriteThrough | undefined

  constructor(http: PatientDirectoryHttpClient, mirror?: WriteThrough) {
    this.http = http
    this.mirror = mirror
  }

  async create(patient: PatientFields): Promise<PatientRecord> {
    const { data } = await this.http.post<PatientRecord>(PATIENT_PATH, patient)
    // `oid` is the mirror's key, so a response without one can't be stored. "Unknown" stands in
    // only if the patient has no name, because `mirroredFields` leaves an empty name out instead
    // of overwriting it.
    if (data?.oid)
      await this.mirror
        ?.insert({ fln: 'Unknown', ...this.mirroredFields(patient), oid: data.oid })
        .catch((error: unknown) => console.warn('The local mirror failed to take the new patient:', error))
    return data
  }

  /** The oid may end in "?flatten=true". */
  async get(oid: string): Promise<PatientRecord> {
    // The suffix is cut off before encoding, which would turn its "?" into "%3F" and make it part
    // of the id. "42?flatten=true" thus addresses patient 42 with the flag as query.
    const path = oid.endsWith(FLATTEN)
      ? patientPath(oid.slice(0, -FLATTEN.length)) + FLATTEN
      : patientPath(oid)
    return (await this.http.get<PatientRecord>(path)).data
  }

  async update(oid: string, changes: PatientFields): Promise<PatientFields> {
    const { data } = await this.http.patch<PatientFields>(patientPath(oid), changes)
    const mirrored = this.mirroredFields(changes)
    if (Object.keys(mirrored).length > 1)
      await this.mirror
        ?.merge(oid, mirrored)
        .catch((error: unknown) => console.warn('The local mirror failed to take the update:', error))
    return data
  }

  async delete(oid: string): Promise<unknown> {
    return (await this.http.delete(patientPath(oid))).data
  }

  async getByUsername(username: string): Promise<PatientRecord[]> {
    return (await this.http.get<PatientRecord[]>(`${patientPath(username)}/username`)).data
  }

  /**
   * Uses the same configured extra fields that the page requests select. An extra that isn't
   * configured is never written.
   */
  private mirroredFields(patient: PatientFields): Partial<MinifiedPatient> {
    const extra = new Set(this.http.getConfig().extraMinifiedPatientFields)
    const fields = {
      fln: fullNameOf(patient) || undefined,
      mobile: patient.mobile,
      username: patient.username,
      ...(extra.has('u_ate') && { u_ate: Date.now() }),
      ...(extra.has('dob') && { dob: patient.dob, is_age: patient.is_age }),
      ...(extra.has('gen') && { gen: patient.gen }),
      ...(extra.has('abha') && { abha: patient.abha }),
    }
    // Dropping undefined values matters for `merge`, which spreads the changes over the stored
    // entry and would otherwise wipe fields that weren't part of the update.
    return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
  }
}
