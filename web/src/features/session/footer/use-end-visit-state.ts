/*
 * Follows the appointment of a session and ends its visit on the doctor's confirmation. A
 * Firestore subscription reports whose appointment it is, whether the visit has ended and whether
 * it was moved, and the confirmation dialog shows this. Pressing the button may first start a move
 * to the patient's own appointment; confirming waits for that move, looks up the appointment id
 * again and only then ends the visit. A failure is kept as a status and told to the doctor.
 */
import { useEffect, useRef, useState } from 'react'
import { localDayLabel, startOfDay } from '@common/local-day.ts'
import { tellDoctor } from '@/core/messages'
import { getFirestoreDb } from '@/core/realtime'
import { sessionOf, useAppStore, useSession } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import { usePatientByOid } from '@/features/patient'
import {
  addDays,
  hasVisitEnded,
  toAppointment,
  useIsAuthenticated,
  type QueueAppointment,
} from '@/features/queue'
import { getAppointmentIdForSession, useEndVisit } from '@/features/recording/engine'
import { moveToOwnAppointment } from '../patient/own-appointment'
import type { ActionStatus } from './footer-config'

export interface EndVisitState {
  onEndVisit: () => void
  isConfirmOpen: boolean
  /** Whose appointment it is, if not the session's patient's. */
  bookedFor: string | undefined
  /** If the front desk has moved the appointment since, such as "with another doctor", where the patient still waits. */
  movedTo: string
  onConfirmOpenChange: (open: boolean) => void
  onConfirmEndVisit: () => void
  isVisitEnded: boolean
  status: ActionStatus
}

/**
 * The state for ending the visit of the session's appointment. Undefined while disabled, or if there is no
 * appointment.
 */
export function useEndVisitState(sessionId: string, enabled: boolean): EndVisitState | undefined {
  const stored = useSession(sessionId, (session) => session?.additional_data['a_id'])
  // An empty string stands for "no appointment" from here on; a stored value that is not a string
  // counts as none.
  const appointmentId = enabled && typeof stored === 'string' ? stored : ''
  const { endVisit } = useEndVisit()
  const isAuthenticated = useIsAuthenticated()
  const [endedId, setEndedId] = useState('')
  const [isConfirmOpen, setIsConfirmOpen] = useState(false)
  const [status, setStatus] = useState<ActionStatus>('idle')
  // A ref and not state, since a second confirm may come before the next render and must see it at
  // once.
  const isEnding = useRef(false)
  const [bookedOid, setBookedOid] = useState('')
  const [movedTo, setMovedTo] = useState('')
  const patientOid = useSession(sessionId, (session) => session?.patient_details?.oid)
  // A session without a patient has nothing to compare and counts as own. With a patient it is not
  // own until the first snapshot has told the booked one.
  const isOwn = !patientOid || bookedOid === patientOid
  const bookedPatient = usePatientByOid(isOwn ? '' : bookedOid)
  const moving = useRef<Promise<void>>(undefined)

  useEffect(() => {
    if (!appointmentId || !isAuthenticated) return undefined
    return watchAppointment(appointmentId, (appointment) => {
      setBookedOid(appointment.patient_oid)
      // Holds the id instead of a flag, so that an ended visit is not carried over when the
      // session gets another appointment.
      setEndedId(hasVisitEnded(appointment) ? appointmentId : '')
      setMovedTo(newPlaceOf(appointment, sessionId))
    })
  }, [appointmentId, isAuthenticated, sessionId])

  // The tab changed while the confirmation was open; it must not reappear on returning to the prescription.
  if (!appointmentId && isConfirmOpen) setIsConfirmOpen(false)
  // Must stay below the hooks, which React needs in the same order on every render.
  if (!appointmentId) return undefined
  const log = (name: string) =>
    telemetry.log({ name, properties: { session_id: sessionId, appointment_id: appointmentId } })

  async function confirm(): Promise<void> {
    if (isEnding.current) return logBlocked('end_visit', sessionId, 'already_ending')
    log('end_visit_confirmed')
    isEnding.current = true
    setStatus('pending')
    // The move that was begun when the dialog opened may change the session's appointment. Reading
    // the id before it is done could end the visit of the other patient.
    await moving.current
    const ownId = getAppointmentIdForSession(sessionId) ?? appointmentId
    const isEnded = await endVisit(ownId)
    isEnding.current = false
    setStatus(isEnded ? 'idle' : 'failed')
    // Shows the visit as ended without waiting for the subscription to report it.
    if (isEnded) return setEndedId(ownId)
    log('end_visit_failed')
    tellDoctor({ sessionId, text: "Couldn't end the visit. Please try again." })
  }

  return {
    onEndVisit: () => {
      log('end_visit_clicked')
      // The front desk may have given the appointment to another patient, who still waits.
      moving.current = isOwn ? undefined : moveToOwnAppointment(sessionId, patientOid)
      setIsConfirmOpen(true)
    },
    isConfirmOpen,
    bookedFor: bookedPatient?.username,
    movedTo,
    onConfirmOpenChange: setIsConfirmOpen,
    onConfirmEndVisit: () => void confirm(),
    isVisitEnded: endedId === appointmentId,
    status,
  }
}

/**
 * Another doctor is checked first and hides a change of day. A session without a doctor_id takes
 * the appointment's own doctor, so it never counts as moved to another. From the start of tomorrow
 * on, the day is named; today and earlier days give an empty string.
 */
function newPlaceOf({ doctor_oid, full_date }: QueueAppointment, sessionId: string): string {
  const { doctor_id = doctor_oid } = sessionOf(sessionId)?.additional_data ?? {}
  const ownOid = useAppStore.getState().loggedInUserDetails?.oid
  if (![doctor_id, ownOid].includes(doctor_oid)) return 'with another doctor'
  return full_date.getTime() >= addDays(startOfDay().getTime(), 1) ? `on ${localDayLabel(full_date)}` : ''
}

/** Reports each change, made here or anywhere else. */
function watchAppointment(
  appointmentId: string,
  onChange: (appointment: QueueAppointment) => void,
): () => void {
  const onError = (error: unknown) => console.error('Failed to watch appointment status:', error)
  async function subscribe(): Promise<() => void> {
    const [db, { doc, onSnapshot }] = await Promise.all([getFirestoreDb(), import('firebase/firestore')])
    return onSnapshot(
      doc(db, 'appointments', appointmentId),
      (snapshot) => onChange(toAppointment(appointmentId, snapshot.data() ?? {}, '')),
      onError,
    )
  }

  const subscription = subscribe().catch(onError)
  // The caller may stop before the subscription is set up; it is then ended as soon as it exists.
  // After a failed setup there is nothing to stop, hence the optional call.
  return () => void subscription.then((stop) => stop?.())
}
