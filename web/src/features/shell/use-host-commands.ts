import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import type { AppointmentStartRequest } from '@bridge/contract.ts'
import { useHostBridge, useSystem } from '@/core/platform'
import { sessionRoute } from '@/core/app-constants'
import { recordingSession, recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { isCapturingShortcut, useLatest } from '@/core/ui'
import { endRecording } from '@/features/recording/engine'
import {
  beginNewSession,
  endLiveRecording,
  loadFromElsewhere,
  pauseLiveRecording,
  reportedPhase,
  resumePausedRecording,
  startPreparedAppointment,
  startPreparedSession,
  traySessions,
} from './recording-session'
import { useSessionView } from './use-session-view'

/** Handles the host's commands: from its tray, menu, shortcuts and links, and when it quits. */
export function useHostCommands(): void {
  const bridge = useHostBridge()
  const system = useSystem()
  const navigate = useLatest(useNavigate())
  const view = useSessionView()

  useEffect(() => {
    const openNewSession = () => {
      void navigate.current('/new-session')
      window.dispatchEvent(new Event('scribe:start-new-session'))
    }
    // Ready first: the host holds its commands back until then, and they wait for their handlers.
    bridge.notifyRendererReady()
    const stops = [
      bridge.onStart(() => {
        if (isCapturingShortcut()) return
        if (!startPreparedSession(view.current)) beginNewSession(openNewSession)
      }),
      bridge.onStop(() => void (endLiveRecording(view.current) || endRecording())),
      bridge.onSetup(({ accessToken, refreshToken }) =>
        console.log('[host-bridge] setup:', {
          hasAccess: Boolean(accessToken),
          hasRefresh: Boolean(refreshToken),
        }),
      ),
      bridge.onPause(pauseLiveRecording),
      bridge.onResume(resumePausedRecording),
      bridge.onViewTransaction((id) => void navigate.current(sessionRoute(id))),
      bridge.onStartWithAppointment((appointment) => {
        const start = () => {
          if (startPreparedAppointment(appointment.appointmentId, appointment.oid))
            return void navigate.current('/new-session')
          prepareFor(appointment)
          openNewSession()
        }
        const sessionId = traySessions.get(appointment.appointmentId)
        if (!sessionId || sessionOf(sessionId)) start()
        else void loadFromElsewhere(sessionId).then((isWanted) => isWanted && start())
      }),
      bridge.onGetStatusRequest(() => ({
        processingStatus: reportedPhase(recordingSession(useAppStore.getState())) ?? 'idle',
        sessionId: recordingSessionId(),
      })),
      system.onLogout(() => void import('./logout-prompt').then(({ requestLogout }) => requestLogout())),
    ]
    return () => stops.forEach((stop) => stop())
  }, [bridge, system, navigate, view])
}

/** The new session's page takes the patient from here, and starts recording. */
function prepareFor({ appointmentId, oid, name, age, gender, mobile }: AppointmentStartRequest): void {
  endLiveRecording()
  const store = useAppStore.getState()
  store.setPendingQueueHandoff({
    appointmentId: appointmentId || null,
    doctorId: null,
    clinicId: null,
    // The tray calls somebody who is not registered "Unknown", which must not become the name on their notes
    patient: oid
      ? {
          oid,
          username: name,
          age: Number(age) || 0,
          biologicalSex: gender || '',
          ...(mobile && { mobile }),
        }
      : null,
    teleLink: null,
    partnerSource: null,
    partnerConversationId: null,
  })
  store.setQueueRecordingAppointmentId(appointmentId || null)
  store.setAutoStartRecording(true)
  store.clearStore()
}
