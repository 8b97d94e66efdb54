/*
 * Keeps the host's tray menu in step with the queue. Appointments of the selected doctor are
 * narrowed to those still waiting, cut to a few per section and joined with their patients. The
 * result goes over the host bridge when its content changes, while the shared traySessions map
 * receives the newest session of each listed appointment.
 */
import { useEffect, useRef } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { TrayAppointment } from '@bridge/contract.ts'
import { useHostBridge } from '@/core/platform'
import { useAppStore } from '@/core/store'
import { formatDateTime } from '@/core/ui'
import {
  summaryOf,
  useAppointments,
  usePatientsBulk,
  type PatientSummary,
  type QueueAppointment,
} from '@/features/queue'
import { traySessions } from './appointment-sessions'
import { patientNameOf } from './queue-handoff'
import { ALL, doctorOptions, useQueueSelection } from './queue-selection'

/**
 * The keys also serve as the status filter when the appointments are requested, so a status added
 * here is both fetched and labelled.
 */
const STATUS_LABELS = new Map([
  ['OG', 'Ongoing'],
  ['CK', 'Checked In'],
  ['BK', 'Booked'],
])
const PER_SECTION = 3

/** Sends the host's tray menu today's next patients, whenever they change. It renders nothing. */
export function QueueFeed() {
  const bridge = useHostBridge()
  const { config, selection, doctorsOf } = useQueueSelection()
  const { appointments, loading } = useAppointments({
    ...doctorOptions(selection.doctorId, doctorsOf(selection.clinicId ?? ALL)),
    statuses: [...STATUS_LABELS.keys()],
  })
  // Patients keep their status until their visit is ended, which can be hours after they were recorded
  const waiting = useAppStore(
    useShallow(({ sessionV2ContentById: sessions }) =>
      appointments.filter(({ scribe_sessions: [latest] }) => {
        // Only the newest session counts. An appointment without one, or whose session isn't in
        // the store and isn't marked completed, is still waiting.
        const phase = latest && sessions[latest.txn_id]?.phase
        return !latest?.completed && phase !== 'processing' && phase !== 'output' && phase !== 'error'
      }),
    ),
  )
  // Ongoing patients come before booked ones. With five checked in and one booked, the list holds
  // three and one, so four.
  const next = (config.clinics.length === 0 ? [] : (['Ongoing', 'Booked'] as const)).flatMap((section) =>
    waiting.filter((appointment) => sectionOf(appointment) === section).slice(0, PER_SECTION),
  )
  const patients = usePatientsBulk(next.map(({ patient_oid }) => patient_oid))
  // Sending before the lookups are done would show "Unknown" for names about to arrive.
  // Appointments without a patient ID have nothing to wait for.
  const isReady =
    !config.loading && !loading && next.every(({ patient_oid }) => !patient_oid || patients.has(patient_oid))
  const list = next.map((appointment) =>
    toTrayAppointment(appointment, summaryOf(patients.get(appointment.patient_oid))),
  )

  // Runs after every render and rebuilds the map, so that appointments that have left the list
  // leave no entry behind.
  useEffect(() => {
    traySessions.clear()
    for (const { id, scribe_sessions } of next) {
      const [latest] = scribe_sessions
      if (latest) traySessions.set(id, latest.txn_id)
    }
  })

  // The text of the list last sent. It is a ref because changing it needs no new render.
  const sent = useRef('')
  useEffect(() => {
    // The first list goes out at once, even if empty: the tray may still show the previous page's.
    if (sent.current && !isReady) return
    // The list is a new array on each render, so its text is compared instead of the array itself.
    const json = JSON.stringify(list)
    if (json !== sent.current) bridge.sendAppointments(list)
    sent.current = json
  })
  return null
}

/**
 * Checked-in patients count as ongoing too.
 */
const sectionOf = ({ status }: QueueAppointment) => (status === 'BK' ? 'Booked' : 'Ongoing')

const toTrayAppointment = (
  appointment: QueueAppointment,
  patient: PatientSummary | undefined,
): TrayAppointment => ({
  appointmentId: appointment.id,
  patientOid: appointment.patient_oid,
  patientName: patientNameOf(patient) || 'Unknown',
  age: patient?.age ?? null,
  gender: patient?.gender ?? null,
  mobile: patient?.mobile ?? null,
  time: formatDateTime(appointment.full_date.toISOString()).time,
  status: STATUS_LABELS.get(appointment.status) ?? appointment.status,
  fullDate: appointment.full_date.toISOString(),
  section: sectionOf(appointment),
})
