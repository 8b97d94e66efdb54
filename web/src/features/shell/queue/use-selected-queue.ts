/*
 * Turns the stored choice of clinic, doctor, day and queues into the list of appointments on
 * screen, with the filter's entries and the callbacks that change the choice. The choice lives in
 * the app store: a callback writes it there, and the next render derives day, queues and statuses
 * from it again and hands them to `useAppointments`. Each list that comes back is also compared
 * with what was seen before, so that sessions unlinked elsewhere are forgotten and a changed
 * patient leads to a warning. The length of the list returns to the store, except while an
 * appointment is being recorded.
 */
import { useEffect, useRef } from 'react'
import { isUnwrittenSession, recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import {
  defaultQueueIds,
  hasVisitEnded,
  useAppointments,
  useQueueConfig,
  useToday,
  type QueueAppointment,
} from '@/features/queue'
import { forgetCompletedSession, readForPage, warnOfPatient } from '@/features/recording/engine'
import type { FilterGroup } from '../controls/filter-popover'
import { ALL, defaultDoctorId, doctorOptions, useQueueSelection } from './queue-selection'
import { appointmentIdOf, isQueueRecordingBusy } from './recorded-appointment'

/**
 * Shares the key space of the queue ids in the filter, so no queue may have this id.
 */
const ALL_QUEUES = '__all_queues__'

/** Follows what the front desk and other computers change on the appointments, also while another day is shown. */
function useOutsideChanges(appointments: QueueAppointment[]): void {
  // The last seen state by appointment id. Nothing is removed on a change of day, so an
  // appointment that comes back into the list is compared with its state from before.
  const known = useRef(new Map<string, QueueAppointment>())
  useEffect(() => {
    for (const after of appointments) {
      const before = known.current.get(after.id)
      known.current.set(after.id, after)
      if (!before) continue
      // Only lost links matter here. If the links go from s1 and s2 to s2 and s3, s1 is handled
      // and s3 is ignored.
      const linked = new Set(after.scribe_sessions.map(({ txn_id }) => txn_id))
      for (const { txn_id } of before.scribe_sessions)
        if (!linked.has(txn_id)) {
          forgetCompletedSession(before.id, txn_id)
          readIfWaiting(before.id, txn_id)
        }
      if (after.patient_oid !== before.patient_oid) warnAboutSessions(after)
    }
  }, [appointments])
}

/** Another computer may have given the session another patient, whom this appointment's card would record. */
function readIfWaiting(appointmentId: string, sessionId: string): void {
  // The session must still name this appointment and be idle, so one that is recording or
  // processed is not read again. A failed read is ignored.
  const session = sessionOf(sessionId)
  if (appointmentIdOf(session) === appointmentId && session?.phase === 'idle')
    readForPage(sessionId).catch(() => {})
}

/** A session keeps its patient when the front desk gives the appointment to another one. */
function warnAboutSessions({ id, patient_oid }: QueueAppointment): void {
  // Searches the store by each session's own `a_id`, so a session counts even if the appointment
  // no longer links it.
  for (const [sessionId, session] of Object.entries(useAppStore.getState().sessionV2ContentById)) {
    const patient = session.patient_details
    if (appointmentIdOf(session) !== id || !patient || patient.oid === patient_oid) continue
    // The recording session is warned about even while nothing is written in it, the others only
    // once something is.
    if (sessionId === recordingSessionId() || !isUnwrittenSession(session))
      warnOfPatient(sessionId, patient.username)
  }
}

export type SelectedQueue = ReturnType<typeof useSelectedQueue>

/** The appointments of the selected day, doctors and queues. Keeps the store's `queueCount` up to date. */
export function useSelectedQueue() {
  const { config, selection, doctorsOf } = useQueueSelection()
  const today = useToday()
  // A choice of queues stored without its day counts as made today, so `isOver` keeps it.
  const { clinicId, doctorId, dayStartMs, dayChosenOn, queuesChosenOn = today } = selection
  const setQueueSelection = useAppStore((state) => state.setQueueSelection)
  const setQueueCount = useAppStore((state) => state.setQueueCount)
  const queueConfig = useQueueConfig()
  // A chosen day holds until the date changes, then today applies again. `isFinite` also turns
  // away null and undefined.
  const day = Number.isFinite(dayStartMs) && dayChosenOn === today ? dayStartMs! : today

  const isChecked = useRef(false)
  // Runs after each render until the clinics have loaded, then once per mount. A clinic or doctor
  // that no longer exists gives way to a default.
  useEffect(() => {
    if (isChecked.current || config.clinics.length === 0) return
    isChecked.current = true
    const clinic = config.clinics.some(({ id }) => id === clinicId) ? clinicId : ALL
    const doctors = doctorsOf(clinic)
    const isKnown = doctorId === ALL || doctors.some(({ id }) => id === doctorId)
    setQueueSelection({ clinicId: clinic, doctorId: isKnown ? doctorId : defaultDoctorId(doctors) })
  })

  const { queues } = queueConfig
  const defaults = defaultQueueIds(queues)
  const chosen = queues.filter(({ id }) => selection.queueIds?.includes(id))
  // A choice of finished visits lasts for its day: the next morning's queue would look empty
  const isOver =
    queuesChosenOn !== today &&
    chosen.every(({ statuses }) => statuses.every((status) => hasVisitEnded({ status })))
  // No choice, one whose queues are all gone, or one that is over falls back to the defaults.
  const selected = chosen.length > 0 && !isOver ? chosen : queues.filter(({ id }) => defaults.includes(id))
  const selectedIds = selected.map(({ id }) => id)
  const statuses = [...new Set(selected.flatMap((queue) => queue.statuses))]
  const list = useAppointments({
    ...(doctorId ? doctorOptions(doctorId, doctorsOf(clinicId)) : { doctorOids: [] }),
    date: day,
    statuses,
    sortOrders: selected.length === 1 ? selected[0]!.sortOrders : [],
  })

  useOutsideChanges(list.appointments)

  // The session screen reads a count of 0 as "everyone has been seen", and hides the session behind that
  // message.
  const isBusy = useAppStore(isQueueRecordingBusy)
  // Three appointments give 3. An empty list gives 0 only once it has loaded and nothing is being
  // recorded, otherwise null.
  const count = list.appointments.length || (list.isLoaded && !isBusy ? 0 : null)
  useEffect(() => {
    if (!list.loading || isBusy) setQueueCount(count)
  }, [list.loading, isBusy, count, setQueueCount])

  const filterGroups: FilterGroup[] = queues.map(({ id, name }) => ({
    key: id,
    label: name,
    checked: selectedIds.includes(id),
  }))
  if (queues.length > 0)
    filterGroups.unshift({ key: ALL_QUEUES, label: 'ALL', checked: selected.length === queues.length })

  const toggleQueue = (key: string) => {
    // Starts from the queues in effect, defaults included: with a and b shown by default, ticking
    // c stores all three.
    const toggled = selectedIds.includes(key) ? selectedIds.filter((id) => id !== key) : [...selectedIds, key]
    const queueIds = key === ALL_QUEUES ? queues.map(({ id }) => id) : toggled
    // An empty choice would bring back the defaults, so unticking the last queue is refused and
    // logged.
    if (queueIds.length > 0) return setQueueSelection({ queueIds, queuesChosenOn: today })
    const properties = { reason: 'last_selected_queue', queue_id: key }
    telemetry.log({ name: 'queue_filter_toggle_blocked', properties })
  }

  return {
    appointments: list.appointments,
    loading: list.loading || config.loading || queueConfig.loading,
    error: config.failed || queueConfig.failed ? "Couldn't load your clinic's queue." : list.error,
    isDoctorSelected: doctorId !== null,
    isUnsupported: selected.length > 0 && statuses.length === 0,
    day,
    isToday: day === today,
    // By default, an earlier day would look as if nobody had come
    hidesEndedVisits: day < today && !statuses.some((status) => hasVisitEnded({ status })),
    changeDay: (chosenDay: number) =>
      setQueueSelection({ dayStartMs: chosenDay === today ? null : chosenDay, dayChosenOn: today }),
    showToday: () => setQueueSelection({ dayStartMs: null }),
    filterGroups,
    isFilterActive:
      selectedIds.length !== defaults.length || selectedIds.some((id) => !defaults.includes(id)),
    toggleQueue,
    refresh: async () => {
      // The list is fetched after both settings have answered. If either promise rejects, it is
      // not fetched and the caller gets the rejection.
      await Promise.all([config.retry(), queueConfig.refetchQueueConfig()])
      await list.refetch()
    },
  }
}
