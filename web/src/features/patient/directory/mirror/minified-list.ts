import { PATIENT_PATH } from '../config'
import type { PatientDirectoryHttpClient } from '../http-client'
import type { MinifiedPatient } from './profiles-db'

/** The workspace's patients, page by page, with only the fields that a search needs. */
export class MinifiedPatientList {
  private readonly http: PatientDirectoryHttpClient

  constructor(http: PatientDirectoryHttpClient) {
    this.http = http
  }

  async getMinified(parameters: { page: number; limit: number; select?: string | undefined }) {
    const path = `${PATIENT_PATH}/minified`
    return (await this.http.get<{ data?: MinifiedPatient[] }>(path, parameters)).data
  }

  getPage(page: number, limit = 100) {
    // The service sends is_age along with dob, and doesn't know it as a field to select.
    const select = this.http.getConfig().extraMinifiedPatientFields?.join(',').replace(',is_age', '')
    return this.getMinified({ page, limit, select: select || undefined })
  }
}
