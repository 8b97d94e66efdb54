/*
 * Renders the queue as cards, or a loading, error or empty message in their place. Patients are
 * looked up just for the slice in view, which grows as the doctor scrolls, and a search filters
 * the cards by what those lookups return. Each card's state is then derived from its appointment,
 * the recording session and the store's list of completed appointments. A start under way on one
 * card disables the others too.
 */
import { useState } from 'react'
import { useLocation } from 'react-router'
import { recordingSession, useAppStore, useSession } from '@/core/store'
import { hasVisitEnded, summaryOf, usePatientsBulk, type QueueAppointment } from '@/features/queue'
import { isSessionBusy } from '@/features/recording/engine'
import { ListError, ListLoading, ListMessage } from '../controls/list-parts'
import { ScrollList } from '../controls/scroll-list'
import { statusOf } from '../controls/session-status'
import { useOpenSessionId } from '../sidebar/open-page'
import { QueueCard } from './queue-card'
import { patientNameOf } from './queue-handoff'
import { appointmentIdOf, recordedAppointmentId } from './recorded-appointment'
import { useQueueActions } from './use-queue-actions'

interface QueueListProps {
  appointments: QueueAppointment[]
  loading: boolean
  error: string | null
  isDoctorSelected: boolean
  /** Narrows the cards to patients whose name or UHID contains it. */
  searchQuery: string
  onRetry: () => void
}

const FIRST_CARDS = 7
const MORE_CARDS = 10

export function QueueList(props: QueueListProps) {
  const { appointments, loading, error } = props
  const [area, setArea] = useState<HTMLElement | null>(null)
  const [shownCount, setShownCount] = useState(FIRST_CARDS)
  const query = props.searchQuery.trim().toLowerCase()
  // A search has to cover the whole queue, since a name can't be matched before its patient has
  // been looked up.
  const slice = query ? appointments : appointments.slice(0, shownCount)
  const patients = usePatientsBulk(slice.map(({ patient_oid }) => patient_oid))
  const { actions, startingAppointment } = useQueueActions()
  const selectedId = useSelectedAppointmentId()
  const recordedId = useAppStore(recordedAppointmentId)
  // The selector returns a plain string, so changes to the session that leave its status alone
  // cause no render here.
  const status = useAppStore((state) => {
    const session = recordingSession(state)
    return session ? statusOf(session) : ''
  })
  const isBusy = useAppStore((state) => isSessionBusy(recordingSession(state)))
  const completedIds = useAppStore((state) => state.completedQueueAppointments)

  // An empty patient ID has nothing to look up, so such a card must not wait for a patient.
  const isPending = ({ patient_oid }: QueueAppointment) => patient_oid !== '' && !patients.has(patient_oid)
  const isLookingUp = slice.some(isPending)
  // The loading text replaces the list only while no patient is known. Lookups after scrolling
  // keep the cards and set isLoadingMore instead.
  if (loading || (isLookingUp && patients.size === 0)) return <ListLoading text="Loading queue..." />
  if (error) return <ListError text={error} onRetry={props.onRetry} />
  // Checked before the empty queue, so that a missing choice of doctor isn't reported as a queue
  // without patients.
  if (!props.isDoctorSelected)
    return (
      <ListMessage title="No doctor selected">Select a clinic and doctor to view their queue.</ListMessage>
    )
  if (appointments.length === 0)
    return <ListMessage title="No patients in queue">Your consultation queue is currently empty.</ListMessage>

  const cards = slice.filter(({ patient_oid }) => {
    const lookup = patients.get(patient_oid)
    // Without a search, only patients that the directory doesn't have are hidden. In a search, a
    // failed lookup keeps its card because its name can't be compared, while a pending one stays
    // out until it arrives.
    if (!query) return lookup !== 'not-found'
    const patient = summaryOf(lookup)
    return (
      lookup === 'failed' ||
      [patientNameOf(patient), patient?.uhid].some((text) => text?.toLowerCase().includes(query))
    )
  })
  // Compares the slice rather than the cards, because hidden cards must not end the paging. Of 25
  // appointments, the slice holds 7, then 17, then all 25.
  const hasMore = slice.length < appointments.length
  return (
    <ScrollList
      area={area}
      onArea={setArea}
      isLoadingMore={isLookingUp}
      searchText={query}
      onReachEnd={hasMore ? () => setShownCount(shownCount + MORE_CARDS) : undefined}
    >
      {query && cards.length === 0 && !isLookingUp && <ListMessage title="No patients found" />}
      <ul aria-label="Appointments" className="flex flex-col gap-0.5">
        {cards.map((appointment) => {
          const { id } = appointment
          const isOver = hasVisitEnded(appointment)
          // An ended visit doesn't count as recorded, even if the recording session still belongs
          // to it.
          const isRecorded = !isOver && id === recordedId
          // Any one of these is enough. The last covers this page's own recording, whether or not
          // the appointment's data shows it as completed yet.
          const isCompleted =
            isOver ||
            completedIds.includes(id) ||
            appointment.scribe_sessions[0]?.completed ||
            (isRecorded && status === 'success')
          // A busy session wins over a completed one, so recording again on a completed card shows
          // its progress. The bare status 'in-progress' doesn't win.
          const isInProgress = isRecorded && (isBusy || (status === 'in-progress' && !isCompleted))
          // During a recording, the recorded and the completed cards can still be opened, the
          // others can't. While a session is being started, no card can.
          return (
            <QueueCard
              key={id}
              appointment={appointment}
              patientInfo={summaryOf(patients.get(appointment.patient_oid))}
              isPatientInfoPending={isPending(appointment)}
              cardState={isInProgress ? 'busy' : isCompleted ? 'completed' : 'idle'}
              recordingPhaseStatus={isRecorded ? status : ''}
              isSelected={!isOver && id === selectedId}
              startingKind={startingAppointment?.id === id ? startingAppointment.kind : null}
              isActionDisabled={isBusy || startingAppointment !== null}
              isCardDisabled={startingAppointment !== null || (isBusy && !isCompleted && !isRecorded)}
              actions={actions}
            />
          )
        })}
      </ul>
    </ScrollList>
  )
}

/** The appointment of the session on screen, which need not be the one being recorded. */
function useSelectedAppointmentId(): string | null {
  // The new-session page shows the recording session, so its appointment is selected there.
  // Elsewhere the open session decides. Both values are read on each render, because hooks can't
  // be called conditionally.
  const isNewSessionPage = useLocation().pathname === '/new-session'
  const recordedId = useAppStore(recordedAppointmentId)
  const openId = useSession(useOpenSessionId() ?? '', appointmentIdOf)
  return isNewSessionPage ? recordedId : openId
}
