import { parseServiceTime } from '@common/service-time.ts'

export interface CaptionDetails {
  patientName?: string
  doctorName?: string
  /** Epoch seconds, as a number or a string, or a date string. */
  sessionCreatedAt?: string | number
}

/** "05 Mar 2026". Anything that is not a date stays as it is. */
export function formatVisitDate(value: string | number): string {
  const date = parseServiceTime(value)
  if (!date) return String(value)
  return date.toLocaleDateString('en-IN', { day: '2-digit', month: 'short', year: 'numeric' })
}

/** The text under the PDF. Asterisks are WhatsApp's bold markup, which a blank beside them breaks. */
export function buildPrescriptionCaption({
  patientName,
  doctorName,
  sessionCreatedAt,
}: CaptionDetails): string {
  return [
    patientName?.trim() ? `Hi *${patientName.trim()}*,` : 'Hi,',
    'Your *Prescription* is ready. Please find it attached and save it for your records.',
    sessionCreatedAt && `*Visit Date:* ${formatVisitDate(sessionCreatedAt)}`,
    doctorName && `Regards\n${doctorName}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}
