/*
 * Reads a trend of one measured parameter and a page of a patient's appointments directly through
 * the repository's network, without touching the cache. Both functions report a failure to the
 * repository and still reject, so callers have to handle it too. Appointment options are
 * normalised and checked first, and a fault found there takes the same route as a failed request.
 */
import { localDayText } from '@common/local-day.ts'
import { retry } from '@common/retry.ts'
import { errorLogFields, NalvoCareApiError } from '../errors'
import { parameterPath, patientHeader, withQuery } from '../paths'
import type { ParameterTrend } from '../types'
import type { RecordsRepository } from './repository'

interface TrendOptions {
  parameterId: string
  patientId: string
  bid?: string
  filter?: 'All' | 'High' | 'Low' | 'Normal'
}

/** All readings of one measured parameter, from the vault. */
export async function getParameterTrend(
  repo: RecordsRepository,
  { parameterId, patientId, filter = 'All' }: TrendOptions,
): Promise<ParameterTrend> {
  const path = withQuery(parameterPath(parameterId), { p_oid: patientId })
  // A function and not a promise, because a repeated attempt needs a new request; a settled
  // promise would only give the same failure again.
  const request = () =>
    repo.network.requestVault<ParameterTrend>('GET', path, undefined, patientHeader(patientId))
  // `reporting` wraps the whole retry, so a failure that a later attempt makes good isn't
  // reported. A null response becomes an object without readings.
  const trend = (await repo.reporting(retry(request, { attempts: 2, delayMs: 1000 }))) ?? {}
  if (filter === 'All') return trend
  const readings = trend.vitals_info ?? []
  // Case is ignored, but the whole text must match: 'High' keeps "HIGH" and not "Very high". A
  // reading without `display_result` matches no filter.
  return {
    ...trend,
    vitals_info: readings.filter((entry) => entry.display_result?.toLowerCase() === filter.toLowerCase()),
  }
}

interface AppointmentOptions {
  patientId: string
  doctorId?: string
  clinicId?: string
  /** A date, or "YYYY-MM-DD". Both or neither. */
  startDate?: Date | string
  endDate?: Date | string
  pageNo?: number
  sortKey?: string
}

const APPOINTMENTS_PER_PAGE = 20
const LONGEST_RANGE_MS = 7 * 86_400_000

export async function getAppointments(
  repo: RecordsRepository,
  options: AppointmentOptions,
): Promise<{ appointments: unknown[]; hasMore: boolean }> {
  const { doctorId, clinicId, pageNo = 0, sortKey = 'desc' } = options
  // Trimmed before the check below, so an id of spaces counts as missing.
  const patientId = options.patientId.trim()
  const [startDate, endDate] = [dayText(options.startDate), dayText(options.endDate)]
  const params = { patientId, doctorId, clinicId, startDate, endDate, pageNo, sortKey }
  const log = repo.logger.of('read', 'appointments')
  try {
    const fault = patientId ? rangeFault(startDate, endDate) : 'patientId is required'
    // Thrown inside the `try`, so invalid options are logged and reported as well, though no
    // request is made.
    if (fault) throw new NalvoCareApiError(fault, 400)
    const path = withQuery('/dr/v1/appointment', {
      patient_id: patientId,
      doctor_id: doctorId,
      clinic_id: clinicId,
      start_date: startDate,
      end_date: endDate,
      page_no: pageNo,
      sort_key: sortKey,
    })
    const response = await repo.network.request<{ appointments?: unknown[] }>('GET', path)
    const appointments = response?.appointments ?? []
    log.success('network', { ...params, count: appointments.length })
    // A full page is taken to mean that more follow: 19 appointments give false, 20 give true,
    // even if those 20 were the last.
    return { appointments, hasMore: appointments.length >= APPOINTMENTS_PER_PAGE }
  } catch (error) {
    log.failure('network', { ...params, ...errorLogFields(error) })
    // Needed here because `network.request` is called directly, not through `repo.call`, which
    // reports by itself.
    repo.report(error)
    throw error
  }
}

const dayText = (date: Date | string | undefined) => (date instanceof Date ? localDayText(date) : date)

/**
 * Returns the first fault as a message, or null. An empty string counts as an absent date.
 */
function rangeFault(startDate: string | undefined, endDate: string | undefined): string | null {
  if (!startDate && !endDate) return null
  if (!startDate || !endDate) return 'Pass startDate and endDate together'
  const days = [startDate, endDate]
  if (!days.every((day) => /^\d{4}-\d\d-\d\d$/.test(day)))
    return 'startDate and endDate must be in YYYY-MM-DD format'
  // The parser rolls 30 February over into March.
  if (!days.every((day) => new Date(day).toJSON()?.startsWith(day)))
    return 'startDate and endDate must be valid dates'
  // Date-only text is parsed as UTC midnight, so the difference is in whole days whatever the
  // clock changes. 2024-03-01 to 2024-03-08 is exactly 7 days and passes; 2024-03-09 is refused.
  const range = Date.parse(endDate) - Date.parse(startDate)
  if (range < 0) return 'endDate cannot be before startDate'
  return range > LONGEST_RANGE_MS ? 'Appointment date range cannot exceed 7 days' : null
}
