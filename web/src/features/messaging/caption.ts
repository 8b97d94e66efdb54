export interface CaptionDetails {
  patientName?: string
  doctorName?: string
  /** Epoch seconds, as a number or a string, or a date string. */
  sessionCreatedAt?: string | number
}

function toDate(value: string | number): Date | null {
  if (Number(value) > 0) return new Date(Number(value) * 1000)
  // Require a year, or `new Date` would accept "Day 5".
  if (typeof value === 'number' || !/\b\d{4}\b/.test(value)) return null
  // `new Date` reads a date-only string as midnight UTC, which is the day before in the Americas.
  return new Date(/^\d{4}-\d\d-\d\d$/.test(value) ? `${value}T00:00` : value)
}

/** "05 Mar 2026". Anything that is not a date stays as it is. */
export function formatVisitDate(value: string | number): string {
  const date = toDate(value)
  if (!date || Number.isNaN(date.getTime())) return String(value)
  return date.toLocaleDateString('en-IN', { day: '2-digit', month: 'short', year: 'numeric' })
}

/** The text under the PDF. Asterisks are WhatsApp's bold markup. */
export function buildPrescriptionCaption({
  patientName,
  doctorName,
  sessionCreatedAt,
}: CaptionDetails): string {
  return [
    patientName ? `Hi *${patientName}*,` : 'Hi,',
    'Your *Prescription* is ready. Please find it attached and save it for your records.',
    sessionCreatedAt && `*Visit Date:* ${formatVisitDate(sessionCreatedAt)}`,
    doctorName && `Regards\n${doctorName}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}
