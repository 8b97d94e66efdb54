/*
 * Picks the appointment the tray should point to and words it for display, working purely from the
 * given list and time.
 */
import type { TrayAppointment } from '../bridge/contract.ts'

/** The ongoing appointment, else the next one; booked ones whose time has passed are skipped. */
export function nextTrayAppointment(
  appointments: readonly TrayAppointment[],
  now: Date,
): TrayAppointment | null {
  const startsAt = ({ fullDate }: TrayAppointment) => Date.parse(fullDate)
  const ongoing = appointments.find(({ section }) => section === 'Ongoing')
  // filter makes a new array, so sorting leaves the caller's list alone. An unreadable date parses
  // to NaN, fails the comparison and is skipped.
  const [next] = appointments
    .filter((appointment) => appointment.section === 'Booked' && startsAt(appointment) > now.getTime())
    .sort((a, b) => startsAt(a) - startsAt(b))
  return ongoing ?? next ?? null
}

/** Such as "Asha Rao • in 1h 15m". */
export function trayTitle(appointments: readonly TrayAppointment[], now: Date): string {
  const next = nextTrayAppointment(appointments, now)
  if (!next) return ''
  // At 10:00, a start at 11:15 is 75 minutes away and gives "1h 15m"; one 20 seconds away rounds
  // to 0 and gives "Now".
  const minutes = Math.round((Date.parse(next.fullDate) - now.getTime()) / 60_000)
  if (next.section === 'Ongoing' || minutes <= 0) return `${next.patientName} • Now`
  const wait = minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`
  return `${next.patientName} • in ${wait}`
}

/** Such as "34 yrs, Female  •  10:30 AM". */
export function appointmentDetail({ age, gender, time }: TrayAppointment): string {
  const word = gender === 'M' ? 'Male' : gender === 'F' ? 'Female' : ''
  // Compared explicitly because an age of 0 is valid and must show as "0 yrs".
  const years = age === null || age === undefined || age === '' ? '' : `${age} yrs`
  const person = [years, word].filter(Boolean).join(', ')
  return [person, time].filter(Boolean).join('  •  ')
}
