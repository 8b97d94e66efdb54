import { errorText } from '@common/error-text.ts'
import { retry, retryOnce } from '@common/retry.ts'
import { getPlatform } from '@/core/platform'
import { keepPageDuring } from '@/core/request'
import { telemetry } from '@/core/telemetry'
import { fetchPatientsBulk } from '@/features/patient'
import { buildPrescriptionCaption } from '../caption'
import { isWhatsAppDailyLimitReached, sendAndCount } from '../daily-counter'
import { withCountryCode } from '../patient-number'
import {
  maySend,
  setPrescriptionWhatsAppStatus,
  setStatusIf,
  type PrescriptionAppointment,
} from './appointment-delivery'
import { mayBeForSomebodyElse } from './session-patients'

export interface PrescriptionSendOptions {
  /** Sends to this number without asking the patient directory. */
  phoneNumberOverride?: string
  /** Called to prompt for a number when none was found, or when the prescription may be somebody else's. */
  onMissingMobile?: (patient: {
    appointmentId: string
    patientOid: string
    patientName: string | undefined
  }) => Promise<string | null | undefined> | string | null | undefined
  fileName?: string
  caption?: string
  doctorName?: string
}

type FailureReason =
  | 'appointment_not_found'
  | 'not_completed'
  | 'no_prescription_url'
  | 'already_sent'
  | 'mobile_missing'
  | 'pdf_fetch_failed'
  | 'whatsapp_disconnected'
  | 'daily_limit_reached'
  | 'whatsapp_send_failed'

export type PrescriptionSendResult =
  | { success: true; state: 'SENT'; patientName?: string }
  | { success: false; reason: FailureReason; message?: string }

const PDF_TIME_LIMIT_MS = 60_000

const failure = (reason: FailureReason, message?: string): PrescriptionSendResult => ({
  success: false,
  reason,
  ...(message && { message }),
})

function refusalOf({ status, pdfUrl, prescription_whatsapp_status: state }: PrescriptionAppointment) {
  if (status !== 'CM') return failure('not_completed', `status=${status}`)
  if (!pdfUrl) return failure('no_prescription_url')
  return maySend(state) ? null : failure('already_sent', `state=${state}`)
}

/**
 * Sends a completed appointment's prescription to its patient, at most once. If the page closed meanwhile, the
 * appointment would stay at SENDING.
 *
 * @throws when the database, the patient directory, `onMissingMobile` or the channel to the host fails.
 */
export const sendPrescriptionViaWhatsApp = (appointmentId: string, options: PrescriptionSendOptions = {}) =>
  keepPageDuring(() => sendOnce(appointmentId, options))

async function sendOnce(
  appointmentId: string,
  options: PrescriptionSendOptions,
): Promise<PrescriptionSendResult> {
  const appointment = await setStatusIf(appointmentId, 'SENDING', (found) => !refusalOf(found))
  if (!appointment) return failure('appointment_not_found')
  const refusal = refusalOf(appointment)
  if (refusal) return refusal

  const result = await deliver(appointmentId, appointment, options).catch(async (error: unknown) => {
    await recordOutcome(appointmentId, 'FAILED')
    throw error
  })
  if (result.success) await recordOutcome(appointmentId, 'SENT')
  else if (['mobile_missing', 'daily_limit_reached'].includes(result.reason))
    await recordOutcome(appointmentId, 'PENDING')
  else await recordOutcome(appointmentId, 'FAILED')
  return result
}

/** If the write keeps failing the appointment stays at SENDING, which blocks any further send. */
async function recordOutcome(appointmentId: string, state: 'SENT' | 'PENDING' | 'FAILED'): Promise<void> {
  try {
    await retry(() => setPrescriptionWhatsAppStatus(appointmentId, state), {
      attempts: 5,
      delayMs: [500, 2000, 5000],
    })
  } catch (error) {
    telemetry.error(error, { domain: 'api', component: 'whatsapp', extra: { appointmentId, state } })
  }
}

/** Nothing may throw after the document has gone out: that would mark it FAILED, and it could be sent twice. */
async function deliver(
  appointmentId: string,
  { patient_oid: patientOid, pdfUrl, full_date, session_ids }: PrescriptionAppointment,
  options: PrescriptionSendOptions,
): Promise<PrescriptionSendResult> {
  const patient = options.phoneNumberOverride ? undefined : await retryOnce(() => findPatient(patientOid))
  const patientName = patient?.fullName
  const isTheirs = patient && !(await mayBeForSomebodyElse(patient, session_ids))
  const phoneNumber =
    options.phoneNumberOverride ||
    (isTheirs && withCountryCode(patient)) ||
    (await options.onMissingMobile?.({ appointmentId, patientOid, patientName }))
  if (!phoneNumber) return failure('mobile_missing')

  const signal = AbortSignal.timeout(PDF_TIME_LIMIT_MS)
  const pdfBuffer = await retryOnce(() => fetchPdf(pdfUrl, signal)).catch(errorText)
  if (typeof pdfBuffer === 'string') return failure('pdf_fetch_failed', pdfBuffer)

  const { whatsapp } = getPlatform()
  if (!whatsapp) return failure('whatsapp_disconnected', 'whatsapp capability unavailable')
  const { status } = await whatsapp.getStatus()
  if (status !== 'connected') return failure('whatsapp_disconnected', `status=${status}`)
  if (isWhatsAppDailyLimitReached()) return failure('daily_limit_reached')

  const sent = await sendAndCount(whatsapp, {
    phoneNumber,
    pdfBuffer,
    fileName: options.fileName ?? `prescription-${appointmentId}.pdf`,
    caption:
      options.caption ??
      buildPrescriptionCaption({ patientName, doctorName: options.doctorName, sessionCreatedAt: full_date }),
  })
  if (!sent.success) return failure('whatsapp_send_failed', sent.error)
  return { success: true, state: 'SENT', ...(patientName && { patientName }) }
}

/** Only the requested patient, whatever else the directory returns. */
async function findPatient(oid: string) {
  return oid ? (await fetchPatientsBulk([oid])).find((patient) => patient.oid === oid) : undefined
}

async function fetchPdf(url: string, signal: AbortSignal): Promise<Uint8Array> {
  // The URL comes from another system, and gets neither the doctor's token nor cookies.
  const response = await fetch(url, { credentials: 'omit', signal })
  if (!response.ok) throw new Error(`PDF fetch failed: ${response.status} ${response.statusText}`)
  const pdf = new Uint8Array(await response.arrayBuffer())
  // A Wi-Fi login page and some services' errors come with status 200 too
  if (!new TextDecoder().decode(pdf.subarray(0, 1024)).includes('%PDF'))
    throw new Error('PDF fetch failed: something else came instead')
  return pdf
}
