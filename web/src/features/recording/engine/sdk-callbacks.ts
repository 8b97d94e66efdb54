import { currentAccessToken } from '@/core/access-token'
import { tellDoctor } from '@/core/messages'
import { getHost } from '@/core/platform'
import { refreshUserToken } from '@/core/request'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import type { CallbackPayloads } from '../sdk'

/** Gets a fresh token for the client through the page's shared refresh. Empty on failure. */
export async function answerTokenRequest(): Promise<string> {
  const session_id = recordingSessionId()
  const host = getHost()
  telemetry.log({ name: 'sdk_token_refresh', properties: { session_id, host } })
  if (host !== 'desktop') return ''
  if (await refreshUserToken()) return currentAccessToken() ?? ''
  telemetry.error(new Error('SDK token refresh failed'), {
    domain: 'auth',
    component: 'sdk',
    extra: { session_id },
  })
  return ''
}

/** Reports what went wrong in a recording, and tells the doctor what they can act on. */
export function handleRecordingError({ error, sessionId }: CallbackPayloads['onError']): void {
  const recording = recordingSessionId()
  telemetry.error(new Error(`SDK Error: ${error.code} - ${error.message}`), {
    domain: 'recording',
    component: 'SDKProvider',
    tags: { error_code: error.code || 'unknown' },
    extra: { network_online: navigator.onLine, ...(recording ? { session_id: recording } : {}) },
  })
  // The previous recording may still report errors while the next one runs.
  if (!recording || (sessionId && sessionId !== recording)) return
  const properties = { session_id: recording }
  if (error.code === 'chunk_limit_reached') {
    telemetry.log({ name: 'chunk_limit_reached', properties })
    useAppStore.getState().setSessionV2Content(recording, {
      phase: 'error',
      error: { code: 'chunk_limit_reached', message: '' },
    })
    // Audio is dropped until the doctor decides, and the question is not shown on every tab or page.
    tellDoctor({
      id: 'chunk-limit',
      sessionId: recording,
      isLosing: true,
      text: 'This recording has reached its length limit.',
      details: 'Nothing more is recorded until you choose "Continue session" on its Transcript tab.',
      isOver: () => sessionOf(recording)?.error?.code !== 'chunk_limit_reached',
    })
  } else if (error.code === 'chunk_length_exceeded') {
    telemetry.log({ name: 'chunk_length_exceeded', properties })
    useAppStore.getState().setWarningInfo({
      message: 'A small portion of audio was corrupted and has been skipped.',
      screen: 'recording',
    })
  }
}
