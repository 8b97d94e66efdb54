import { useMemo } from 'react'
import { create } from 'zustand'
import { startOfDay } from '@common/local-day.ts'
import { sessionRoute } from '@/core/app-constants'
import { getBlobStore, getPlatform } from '@/core/platform'
import {
  hasBeenPublished,
  recordingSession,
  recordingSessionId,
  sessionOf,
  useAppStore,
  whenStore,
} from '@/core/store'
import { isCaretInTab, toast } from '@/core/ui'
import { hasVisitEnded, useBusinessConfig, type Clinic } from '@/features/queue'
import {
  alertIfMicrophoneRefused,
  alertIfWithoutPatient,
  createSession,
  hasUnsentAudio,
  isOutdated,
  isSessionBusy,
  patientLinked,
  renewUnusable,
  startRecording,
  useEndVisit,
  useMicrophonePermission,
} from '@/features/recording/engine'
import { useOpenPage } from '../sidebar/open-page'
import {
  findOwnVisit,
  findReusableSession,
  isPreparedForAnother,
  makeCurrentSession,
  setTeleLink,
  syncPartnerContext,
} from './linked-session'
import { handOff, patientNameOf, type QueueItem } from './queue-handoff'
import { appointmentIdOf, recordedAppointmentId } from './recorded-appointment'

export type StartKind = 'mic' | 'tele' | 'open'

export interface StartOptions {
  /** Also opens the meeting link. */
  viaTele?: boolean
  /** Creates a new session even if the appointment has one. */
  forceNew?: boolean
}

export type QueueActions = ReturnType<typeof useQueueActions>['actions']

/** The start or open in progress. It outlives the list, which unmounts on a tab change. */
const useStartingAppointment = create<{ id: string; kind: StartKind } | null>(() => null)

async function runAlone(id: string, kind: StartKind, action: () => Promise<void>): Promise<void> {
  if (useStartingAppointment.getState()) return
  useStartingAppointment.setState({ id, kind }, true)
  await action().finally(() => useStartingAppointment.setState(null, true))
}

const store = useAppStore.getState
const isBusy = () => isSessionBusy(recordingSession(store()))

/** The actions of the queue's cards. `actions` has a stable identity, so that it re-renders no card. */
export function useQueueActions() {
  const openPage = useOpenPage()
  const { clinics } = useBusinessConfig()
  const { endVisit } = useEndVisit()
  const { checkMicrophonePermission } = useMicrophonePermission({
    screen_name: 'start_session',
    onPermissionChange: alertIfMicrophoneRefused,
  })

  const actions = useMemo(() => {
    const openQueueAppointment = (item: QueueItem, { isCompleted = false } = {}) =>
      runAlone(item.id, 'open', () => open(item, isCompleted, clinics, openPage))
    return {
      async startQueueRecording(item: QueueItem, options: StartOptions = {}) {
        if (isBusy() || store().queueRecordingAppointmentId) return
        await runAlone(item.id, options.viaTele ? 'tele' : 'mic', async () => {
          // On a slow network the doctor may go back to the last patient's note meanwhile
          const hasPage = (await checkMicrophonePermission()) && (await record(item, options, clinics))
          if (hasPage && !isCaretInTab()) openPage('/new-session')
        })
      },
      onCardClick(item: QueueItem, looksCompleted: boolean) {
        const isRecorded = recordedAppointmentId(store()) === item.id
        const isCompleted =
          hasVisitEnded(item) ||
          store().completedQueueAppointments.includes(item.id) ||
          (isRecorded && recordingSession(store())?.phase === 'output')
        if (isBusy() && isRecorded) openPage('/new-session')
        else if (isCompleted || looksCompleted || !isBusy()) void openQueueAppointment(item, { isCompleted })
      },
      async endVisit(appointmentId: string) {
        if (!(await endVisit(appointmentId))) toast.error("Couldn't end the visit. Please try again.")
      },
    }
  }, [clinics, openPage, endVisit, checkMicrophonePermission])

  return { actions, startingAppointment: useStartingAppointment() }
}

/** Null if the doctor has begun another session meanwhile. The appointment's must not take its place. */
async function findUnlessLeft(item: QueueItem) {
  const before = recordingSessionId()
  const latest = await findReusableSession(item)
  const found =
    typeof latest === 'object' ? { sessionId: await findOwnVisit(item, latest.sessionId) } : latest
  const hasLeft = store().sidebarActiveTab !== 'my_queue' && recordingSessionId() !== before
  return hasLeft ? null : found
}

/** True when the appointment has a session to show, whether or not its recording began. */
async function record(
  item: QueueItem,
  { viaTele, forceNew }: StartOptions,
  clinics: Clinic[],
): Promise<boolean> {
  try {
    await whenPreferencesKnown()
    const found = forceNew ? 'none' : await findUnlessLeft(item)
    // The tray or a shortcut may have started a recording in the meantime.
    if (!found || isBusy() || store().queueRecordingAppointmentId) return false
    store().setQueueRecordingAppointmentId(item.id)

    let sessionId =
      typeof found === 'object' &&
      sessionOf(found.sessionId)?.phase === 'idle' &&
      !isPreparedForAnother(found.sessionId, item) &&
      found.sessionId
    if (sessionId) {
      setTeleLink(sessionId, item)
      warnOfOthers(sessionId, item)
      makeCurrentSession(sessionId)
    } else {
      sessionId = (await createSessionFor(item, clinics)) ?? false
      // After a refusal too, or "Start transcribing" on the page that is open would record them in somebody else's session
      if (!sessionId) return appointmentIdOf(recordingSession(store())) === item.id
      // Another start may have taken over while the session was created.
      if (sessionId !== recordingSessionId()) return false
    }
    await startRecording(sessionId)
    warnIfUnlinked(item)
    if (viaTele && item.tele_link) openMeeting(item.tele_link)
    return true
  } catch (error) {
    console.error('Queue recording failed:', error)
    return false
  } finally {
    // Another session may be recording by now. Its end must not complete this appointment.
    const isRecorded = isBusy() && appointmentIdOf(recordingSession(store())) === item.id
    if (!isRecorded && store().queueRecordingAppointmentId === item.id)
      store().setQueueRecordingAppointmentId(null)
  }
}

/** A nurse who had used the wrong card may have moved her session here, in the place of the one that the doctor prepared. */
function warnOfOthers(sessionId: string, { scribe_sessions }: QueueItem): void {
  const { phase, patient_details } = sessionOf(sessionId) ?? {}
  if (scribe_sessions.length > 1 && phase === 'idle' && patient_details)
    patientLinked.emit(sessionId, patient_details)
}

/** A session whose patient was unlinked is kept for its context, while the card goes on naming them. */
function warnIfUnlinked({ id, patient_oid }: QueueItem): void {
  // A new session may have taken the place of yesterday's
  const isRecorded = isBusy() && appointmentIdOf(recordingSession(store())) === id
  if (isRecorded && patient_oid) alertIfWithoutPatient()
}

async function createSessionFor(item: QueueItem, clinics: Clinic[]): Promise<string | null> {
  const { patient } = handOff(item, clinics)
  // The host deletes only the copies of sent audio, but a page without it deletes them all.
  if (!hasUnsentAudio())
    getBlobStore()
      .delete('', '')
      .catch(() => {})
  const { encounter_id } = item
  return createSession({ encounter_id, patient_details: patient, willRecord: true })
}

function openMeeting(link: string): void {
  getPlatform()
    .system.openExternal(link)
    .catch(() => toast.error("Couldn't open the meeting link."))
}

/** A session is created with the doctor's languages and templates. */
const whenPreferencesKnown = () =>
  whenStore(({ userLevelPreferences }) => userLevelPreferences.input_languages.length > 0)

async function open(
  item: QueueItem,
  isCompleted: boolean,
  clinics: Clinic[],
  openPage: (address: string) => void,
) {
  const page = window.location.href
  // On a slow network the doctor may have opened another page
  const found = await findUnlessLeft(item)
  if (!found || window.location.href !== page) return
  if (found === 'load-failed') return toast.error("Couldn't fetch this session's details. Please try again.")
  // They have gone on in the last patient's note
  if (isCaretInTab()) return
  const isForAnother = found !== 'none' && !isCompleted && isPreparedForAnother(found.sessionId, item)
  if (found === 'none' || (isForAnother && !isBusy())) {
    if (isCompleted)
      return toast.info(`Patient ${patientNameOf(item.patientInfo) || 'Patient'}'s visit has ended`)
    if (isBusy()) return
    handOff(item, clinics)
    openPage('/new-session')
    window.dispatchEvent(new Event('scribe:start-new-session'))
    return
  }
  const { sessionId } = found
  setTeleLink(sessionId, item)
  void syncPartnerContext(sessionId, item)
  const session = sessionOf(sessionId)
  // The session that is being recorded must stay the recording session, or nobody could end it.
  if (isBusy() || session?.user_status === 'commit' || session?.phase === 'output')
    return openPage(sessionRoute(sessionId))
  warnOfOthers(sessionId, item)
  makeCurrentSession(sessionId)
  if (!isCompleted && isFromEarlierDay(sessionId, item))
    void renewUnusable(sessionId, new Set([sessionId]), false)
  openPage('/new-session')
}

/** Whether the visit is due today, but its session would put an earlier day on the notes that are written there. */
function isFromEarlierDay(sessionId: string, { full_date }: QueueItem): boolean {
  const session = sessionOf(sessionId)
  const isDueToday = startOfDay(full_date).getTime() === startOfDay().getTime()
  const isPublished = session?.documents.some(hasBeenPublished)
  // The partner's summary would miss the new session
  return isDueToday && isOutdated(session) && !isPublished && !session?.ui.context_summary_loading
}
