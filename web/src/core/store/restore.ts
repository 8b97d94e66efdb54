/*
 * Chooses which parts of the store are kept across a reload and rebuilds a usable state from them.
 * `persistedPart` picks the listed keys; `mergeStoredState` lays stored ones over the current
 * state and passes the result through `dropTransientState`, which removes sessions that were never
 * created and sends the others through `afterReload`.
 */
import { isRecord } from '@common/is-record.ts'
import { defaultSessionContent, defaultSessionUi, NO_RECORDING, initialRecordingState } from './defaults'
import { isRecordingEndable, wasNeverCreated } from './recording-phase'
import type { SessionContent } from './session-types'
import type { AppStoreState } from './state'

/** The keys that survive a reload. */
export const PERSISTED_STORE_KEYS = [
  'workspaceID',
  'appConfig',
  'userLevelPreferences',
  'userRegion',
  'loggedInUserDetails',
  'userSelectedTemplatesList',
  'templateNameById',
  'selectedMicrophone',
  'sidebarActiveTab',
  'queueSelection',
  'completedQueueAppointments',
  'sessionV2Ongoing',
  'newSessionId',
  'sessionV2ContentById',
] as const satisfies readonly (keyof AppStoreState)[]

export type PersistedState = Pick<AppStoreState, (typeof PERSISTED_STORE_KEYS)[number]>

export function persistedPart(state: AppStoreState): PersistedState {
  return Object.fromEntries(PERSISTED_STORE_KEYS.map((key) => [key, state[key]])) as PersistedState
}

/**
 * Merges the stored state into the current one, minus what can't survive a reload: recordings, loading flags and
 * hand-offs. Invalid stored state is ignored.
 */
export function mergeStoredState<T extends AppStoreState>(stored: unknown, current: T): T {
  if (!isRecord(stored)) return current
  // Keys outside the list are ignored, and an absent key keeps the current value instead of
  // overwriting it with undefined.
  const kept = Object.fromEntries(
    PERSISTED_STORE_KEYS.filter((key) => stored[key] !== undefined).map((key) => [key, stored[key]]),
  )
  // The values inside are still unchecked. If, say, `sessionV2ContentById` is null,
  // `Object.entries` throws and the whole stored state is given up.
  try {
    return dropTransientState({ ...current, ...kept })
  } catch {
    return current
  }
}

function dropTransientState<T extends AppStoreState>(state: T): T {
  const sessions = Object.entries(state.sessionV2ContentById)
  // Their ids must also leave `newSessionId` and `sessionV2Ongoing` below, or these would point to
  // a session that is gone.
  const neverCreated = new Set(sessions.filter(([, content]) => wasNeverCreated(content)).map(([id]) => id))
  return {
    ...state,
    queueRecordingAppointmentId: null,
    pendingQueueHandoff: null,
    sessionV2Ongoing: neverCreated.has(state.sessionV2Ongoing.recording_session_id)
      ? NO_RECORDING
      : state.sessionV2Ongoing,
    newSessionId: neverCreated.has(state.newSessionId) ? '' : state.newSessionId,
    sessionV2ContentById: Object.fromEntries(
      sessions.filter(([id]) => !neverCreated.has(id)).map(([id, content]) => [id, afterReload(content)]),
    ),
  }
}

function afterReload(stored: SessionContent): SessionContent {
  const content = { ...defaultSessionContent(), ...stored }
  const { selected_tab, last_note, selected_transcript_lang, shared_to } = {
    ...defaultSessionUi(),
    ...content.ui,
  }
  const wasRecording = isRecordingEndable(content)
  // A session stored as 'paused' with a duration of 90 comes back as 'idle' with 0. One stopped at
  // the chunk limit becomes 'idle' too, whereas other errors keep their phase and error.
  return {
    ...content,
    ...(wasRecording || content.phase === 'processing' ? { phase: 'idle', ...initialRecordingState() } : {}),
    // The chunk-limit question no longer applies: the recording has stopped.
    error: wasRecording && content.phase === 'error' ? null : content.error,
    ui: { ...defaultSessionUi(), selected_tab, last_note, selected_transcript_lang, shared_to },
  }
}
