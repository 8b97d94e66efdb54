/*
 * Connects the host's commands to the recording, the router and the logout prompt. One effect
 * announces that the page is ready, registers a handler for each command and removes them all on
 * cleanup. Most handlers pass the work on to the recording functions, while the status request is
 * answered directly from the store.
 */
import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import type { AppointmentStartRequest } from '@bridge/contract.ts'
import { sessionRoute } from '@/core/app-constants'
import { isCapturingShortcut } from '@/core/input'
import { useHostBridge, useSystem } from '@/core/platform'
import { recordingSession, recordingSessionId, useAppStore, type PendingQueueHandoff } from '@/core/store'
import { useLatest } from '@/core/ui'
import { endRecording } from '@/features/recording/engine'
import { recordAppointment, traySessions } from './queue/appointment-sessions'
import {
  endLiveRecording,
  pauseLiveRecording,
  reportedPhase,
  resumePausedRecording,
  startByShortcut,
} from './recording-session'
import { useOpenPage } from './sidebar/open-page'

/** Handles the host's commands: from its tray, menu, shortcuts and links, and when it quits. */
export function useHostCommands(): void {
  const bridge = useHostBridge()
  const system = useSystem()
  // Kept in a ref, since the navigate function can change with the location and would otherwise
  // make the effect register everything again.
  const navigate = useLatest(useNavigate())
  const openPage = useOpenPage()

  useEffect(() => {
    const openNewSession = () => openPage('/new-session')
    // Ready first: the host holds its commands back until then, and they wait for their handlers.
    bridge.notifyRendererReady()
    // Each registration returns its own stop function. For a stop command, endRecording is the
    // fallback when endLiveRecording reports that it did nothing.
    const stops = [
      bridge.onStart((hadFocus) => {
        if (!isCapturingShortcut()) startByShortcut(hadFocus, openNewSession)
      }),
      bridge.onStop(() => void (endLiveRecording(openNewSession) || endRecording())),
      bridge.onSetup(({ accessToken, refreshToken }) =>
        console.log('[host-bridge] setup:', {
          hasAccess: Boolean(accessToken),
          hasRefresh: Boolean(refreshToken),
        }),
      ),
      bridge.onPause(pauseLiveRecording),
      bridge.onResume(resumePausedRecording),
      bridge.onViewTransaction((id) => void navigate.current(sessionRoute(id))),
      bridge.onStartWithAppointment((request) => {
        void recordAppointment(handoffOf(request), traySessions.get(request.appointmentId), openPage)
      }),
      bridge.onGetStatusRequest(() => ({
        processingStatus: reportedPhase(recordingSession(useAppStore.getState())) ?? 'idle',
        sessionId: recordingSessionId(),
      })),
      system.onLogout(() => void import('./logout-prompt').then(({ requestLogout }) => requestLogout())),
    ]
    return () => stops.forEach((stop) => stop())
  }, [bridge, system, navigate, openPage])
}

/**
 * Turns the host's request into the handoff that the queue uses. Empty strings become null or are
 * left out, and an age that is no number becomes 0: "42" gives 42, while "" and "abc" give 0.
 */
const handoffOf = (request: AppointmentStartRequest): PendingQueueHandoff => ({
  appointmentId: request.appointmentId || null,
  doctorId: null,
  clinicId: null,
  // The tray calls somebody who is not registered "Unknown", which must not become the name on their notes
  patient: request.oid
    ? {
        oid: request.oid,
        username: request.name,
        age: Number(request.age) || 0,
        biologicalSex: request.gender || '',
        ...(request.mobile && { mobile: request.mobile }),
      }
    : null,
  teleLink: null,
  partnerSource: null,
  partnerConversationId: null,
})
