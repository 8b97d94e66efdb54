/*
 * Gives tests a promise they settle by hand and a voice client that lives in memory. Code under
 * test subscribes through registerCallback, and a test then plays the recorder by calling audio or
 * upload, which hand the event to those subscribers. The request methods are mocks, so a test can
 * inspect their calls or replace an answer. Each standInSdk call has its own subscribers.
 */
import { vi } from 'vitest'
import type { CallbackPayloads } from '../sdk'

type Handler = (event: unknown) => void
/**
 * Leaves out the session id, which audio and upload take as a separate argument and add to the
 * event.
 */
type EventOf<Name extends 'onAudioEvent' | 'onUploadEvent'> = Pick<CallbackPayloads[Name], 'type' | 'data'>

/** A promise that the test resolves or rejects. */
export function later<T>() {
  // The promise runs its callback immediately, so `settle` is already the real resolve function
  // when it is returned.
  let settle: (value: T) => void = () => {}
  const promise = new Promise<T>((resolve) => (settle = resolve))
  return { promise, settle }
}

/** A fake voice client whose calls succeed immediately unless a test overrides them. */
export function standInSdk() {
  const handlers = new Map<string, Set<Handler>>()
  const ok = { ok: true, status_code: 200, message: '' }
  // Runs the handlers synchronously, so their direct effects can be checked right after the call.
  // An event that nobody follows is dropped.
  const send = (name: string, event: object) => handlers.get(name)?.forEach((handler) => handler(event))
  // By default endSession reports as many files received as were sent, so 3 sent gives 3 received.
  // A test of missing files has to override it.
  return {
    sessions: {
      createSession: vi.fn(async ({ session_id }: { session_id: string }) => ({
        success: true,
        data: {
          session_id,
          created_at: new Date().toISOString(),
          expires_at: '',
          upload_url: { url: 'form' },
        },
      })),
      getSessionDetails: vi.fn(async (_request: { session_id: string }): Promise<object> => ({
        ...ok,
        data: { user_status: 'commit', status: 'processed', created_at: 1_770_000_000, documents: [] },
      })),
      getSessionHistory: vi.fn(async (_request: { txn_count: number }): Promise<object> => ({
        ...ok,
        data: [],
      })),
      patchSessionStatus: vi.fn(async (_patch: object, _sessionId: string) => ({ success: true })),
      endSession: vi.fn(
        async (counts: { audio_files_sent: number }, _sessionId: string): Promise<object> => ({
          success: true,
          data: { audio_files_received: counts.audio_files_sent },
        }),
      ),
    },
    startRecordingForExistingSession: vi.fn(async (_request: { txn_id: string }): Promise<object> => ok),
    pauseRecording: vi.fn(() => ({ ...ok, is_paused: true })),
    resumeRecording: vi.fn(() => ({ ...ok, is_paused: false })),
    endRecording: vi.fn(async (): Promise<object> => ok),
    retryUploadRecording: vi.fn(async (_sessionId: string): Promise<object> => ok),
    cancelSession: vi.fn(async (_sessionId: string): Promise<object> => ({ ...ok, success: true })),
    getSessionStatus: vi.fn(async (): Promise<object> => ({
      success: true,
      status_code: 200,
      data: { status: 'completed' },
    })),
    forceAllowMoreChunks: vi.fn(),

    registerCallback(name: string, handler: Handler) {
      // The set holds a function once even if it is registered twice, so it gets each event once,
      // while different functions all get it.
      handlers.set(name, (handlers.get(name) ?? new Set()).add(handler))
    },
    // Removes by identity, so it needs the same function that was registered.
    removeCallback: (name: string, handler: Handler) => void handlers.get(name)?.delete(handler),
    // Looks at audio events alone, which is enough for followRecordings, as it adds and removes
    // both subscriptions together.
    isFollowed: () => (handlers.get('onAudioEvent')?.size ?? 0) > 0,
    audio: (sessionId: string, event: EventOf<'onAudioEvent'>) =>
      send('onAudioEvent', { ...event, sessionId }),
    upload: (sessionId: string, event: EventOf<'onUploadEvent'>) =>
      send('onUploadEvent', { ...event, sessionId }),
  }
}
