import { useMemo } from 'react'
import { create } from 'zustand'
import { startOfDay } from '@common/local-day.ts'
import { sessionRoute } from '@/core/app-constants'
import { isCaretInTab } from '@/core/input'
import { getBlobStore, getPlatform } from '@/core/platform'
import { recordingSession, sessionOf, useAppStore } from '@/core/store'
import { toast } from '@/core/ui'
import { useBusinessConfig, type Clinic } from '@/features/queue'
import {
  tellIfWithoutPatient,
  hasUnsentAudio,
  isPartnerAgentSource,
  isSessionBusy,
  markContextSynced,
  renewSession,
  seedPartnerContext,
  useEndVisit,
} from '@/features/recording/engine'
import { useOpenPage } from '../sidebar/open-page'
import {
  makeCurrentSession,
  newestSessionOf,
  readLinkedSession,
  recordAppointment,
  waitingSessionOf,
  watchQueue,
} from './appointment-sessions'
import { handoffOf, patientNameOf, type QueueItem } from './queue-handoff'
import { recordedAppointmentId } from './recorded-appointment'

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

  const actions = useMemo(
    () => ({
      async startQueueRecording(item: QueueItem, { viaTele, forceNew }: StartOptions = {}) {
        if (isBusy()) return
        await runAlone(item.id, viaTele ? 'tele' : 'mic', async () => {
          // The host deletes only the copies of sent audio, but a page without it deletes them all.
          if (!hasUnsentAudio())
            getBlobStore()
              .delete('', '')
              .catch(() => {})
          const [newest] = item.scribe_sessions
          await recordAppointment(handoffOf(item, clinics), newest?.txn_id, openPage, forceNew)
          // The directory may not have answered
          if (item.patient_oid && isBusy()) tellIfWithoutPatient()
          if (viaTele && item.tele_link) openMeeting(item.tele_link)
        })
      },
      onCardClick(item: QueueItem, isCompleted: boolean) {
        if (isBusy() && recordedAppointmentId(store()) === item.id) openPage('/new-session')
        else if (isCompleted || !isBusy())
          void runAlone(item.id, 'open', () => open(item, isCompleted, clinics, openPage))
      },
      async endVisit(appointmentId: string) {
        if (!(await endVisit(appointmentId))) toast.error("Couldn't end the visit. Please try again.")
      },
    }),
    [clinics, openPage, endVisit],
  )

  return { actions, startingAppointment: useStartingAppointment() }
}

function openMeeting(link: string): void {
  getPlatform()
    .system.openExternal(link)
    .catch(() => toast.error("Couldn't open the meeting link."))
}

async function open(
  item: QueueItem,
  isCompleted: boolean,
  clinics: Clinic[],
  openPage: (address: string) => void,
) {
  const page = window.location.href
  const hasLeft = watchQueue()
  const handoff = handoffOf(item, clinics)
  const isRead = await readLinkedSession(item.scribe_sessions[0]?.txn_id)
  const sessionId = isRead ? await newestSessionOf(item, isCompleted) : null
  // The doctor may have opened another page meanwhile, or be typing
  if (hasLeft() || window.location.href !== page || isCaretInTab()) return
  if (!isRead) return toast.error("Couldn't fetch this session's details. Please try again.")
  if (!sessionId) {
    if (isCompleted)
      return toast.info(`Patient ${patientNameOf(item.patientInfo) || 'Patient'}'s visit has ended`)
    if (isBusy()) return
    store().setPendingQueueHandoff(handoff)
    store().setAutoStartRecording(false)
    store().clearStore()
    // After clearStore, which resets the tab.
    store().setSidebarActiveTab('my_queue')
    openPage('/new-session')
    window.dispatchEvent(new Event('scribe:start-new-session'))
    return
  }
  void syncPartnerContext(sessionId, item)
  const session = sessionOf(sessionId)
  // The session that is being recorded must stay the recording session, or nobody could end it.
  if (isBusy() || session?.user_status === 'commit' || session?.phase === 'output')
    return openPage(sessionRoute(sessionId))
  makeCurrentSession(sessionId, item.tele_link)
  // Notes that are written there would get the earlier day. The partner's summary would miss the new session
  const isDueToday = startOfDay(item.full_date).getTime() === startOfDay().getTime()
  const waiting = waitingSessionOf(handoff)
  const needsRenewal = waiting?.sessionId === sessionId && waiting.needsRenewal && !isCompleted
  if (needsRenewal && isDueToday && !session?.ui.context_summary_loading) void renewSession(sessionId)
  openPage('/new-session')
}

/** Imports the booking partner's summary, if that has not succeeded for this session yet. */
async function syncPartnerContext(sessionId: string, appointment: QueueItem): Promise<void> {
  const { source, conversation_id } = appointment.partner_meta ?? {}
  const isSynced = appointment.scribe_sessions.some(
    (link) => link.txn_id === sessionId && link.context_synced,
  )
  if (isSynced || !conversation_id || !isPartnerAgentSource(source)) return
  if (sessionOf(sessionId)?.ui.context_summary_loading) return
  if (await seedPartnerContext(sessionId, conversation_id)) await markContextSynced(appointment.id, sessionId)
}
