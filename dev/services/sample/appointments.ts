import { clinicPatients } from './patients.ts'
import { sampleDoctor, type SamplePatient } from './people.ts'

/** Shares the clinic on Main Road with the sample doctor, and has no account of his own. */
export const sampleColleague = { oid: '900000000000003', firstName: 'Vikram', lastName: 'Example' } as const

const queue = (id: string, name: string, status: string[], scribe_enable: boolean) => ({
  id,
  name,
  filters: [{ status }],
  sort_orders: [{ sort_field: 'full_date', ascending_order: true }],
  scribe_enable,
})

export const sampleQueues = [
  queue('checkin', 'Checked in', ['OG', 'CK'], true),
  queue('booked', 'Booked', ['BK'], true),
  queue('completed', 'Completed', ['CM', 'CMNP'], false),
]

/** The fields of an appointment with the sample doctor today, at a time such as "9:30". */
export function appointmentFor(patient: SamplePatient, time: string, status: string, more: object = {}) {
  const [hours = 0, minutes = 0] = time.split(':').map(Number)
  const due = new Date(new Date().setHours(hours, minutes, 0, 0))
  return {
    bid: sampleDoctor.workspaceId,
    doctor_oid: sampleDoctor.oid,
    patient_oid: patient.oid,
    aid: `encounter-${patient.oid}`,
    status,
    archive: false,
    full_date: due,
    date: due,
    created_at: due,
    ...more,
  }
}

/** What a partner system adds to an appointment when the sample doctor has written its prescription there. */
export const prescribedFor = (patient: SamplePatient, services = 'http://localhost:4810') => ({
  rx_created_by: sampleDoctor.oid,
  prescription_url: `${services}/prescriptions/${patient.oid}`,
})

const tele = { mode: 'tele', vc_meta: { meet_link: 'https://meet.nalvoscribe.invalid/sample-visit' } }
const bookedByPartner = { partner_meta: { source: 'rodadaruzur', conversation_id: 'sample-conversation' } }
const colleague = { doctor_oid: sampleColleague.oid }

/** The number is the patient's place in `clinicPatients`. */
const day: [patient: number, time: string, status: string, more?: object][] = [
  [3, '9:00', 'CM', prescribedFor(clinicPatients[3]!)],
  [4, '9:15', 'CM'],
  [0, '9:30', 'CK'],
  [1, '9:45', 'CK'],
  [2, '10:00', 'CK', bookedByPartner],
  [5, '10:20', 'BK', tele],
  [15, '10:40', 'BK'],
  [6, '11:00', 'BK'],
  [7, '11:20', 'BK'],
  [8, '11:40', 'BK'],
  [9, '14:00', 'BK'],
  [10, '14:30', 'BK'],
  [12, '9:30', 'OG', colleague],
  [13, '10:00', 'BK', colleague],
]

/** Today's appointments by path: "appointments/sample-appointment-1" and so on. */
export const sampleAppointments = (): Record<string, object> =>
  Object.fromEntries(
    day.map(([patient, ...rest], index) => [
      `appointments/sample-appointment-${index + 1}`,
      appointmentFor(clinicPatients[patient]!, ...rest),
    ]),
  )
