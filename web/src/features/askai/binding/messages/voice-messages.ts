import type { AudioChunk } from '@/features/agent'
import { localMessage } from '../chat-helpers'
import { isAgentConnected, logFailure, type AssistantContext } from '../runtime'
import { RecordingStatus } from '../store/types'
import { isBusy, keepLeftQuestion } from './open-question'
import { sendMessage } from './send-message'

/** Encoding takes milliseconds; a recording without any sound never delivers a clip. */
const LAST_CLIP_WAIT_MS = 3000

function setStatus(
  { store }: AssistantContext,
  recordingStatus: RecordingStatus,
  stream?: MediaStream,
): void {
  store.setState({ recordingStatus, recordingStream: stream ?? null })
}

async function sendClip(ctx: AssistantContext, audio: AudioChunk): Promise<void> {
  ctx.runtime.isClipDue = false
  if (ctx.runtime.disposed) {
    ctx.store.getState().addMessage(localMessage('user', ''))
    keepLeftQuestion(ctx, { audio })
    if (isAgentConnected(ctx)) ctx.sdk.sendMessage({ audio })
    return ctx.sdk.endSession()
  }
  setStatus(ctx, RecordingStatus.PROCESSING)
  await sendMessage(ctx, { audio })
  setStatus(ctx, isBusy(ctx) ? RecordingStatus.TRANSCRIBING : RecordingStatus.IDLE)
}

/** Does nothing while the microphone is opening or open. Rejects when it cannot be opened. */
export async function startRecording(ctx: AssistantContext, microphoneId?: string): Promise<void> {
  const { sdk, runtime } = ctx
  if (runtime.isMicrophoneOpening || sdk.getRecordingStream()) return
  runtime.isMicrophoneOpening = true
  try {
    await sdk.startRecording({
      microphoneId,
      onChunks: (clip) => void sendClip(ctx, clip),
      onError: (error) => {
        logFailure('recording error', error)
        runtime.isClipDue = false
        setStatus(ctx, RecordingStatus.IDLE)
      },
    })
    // There is no stream when the recording was cancelled meanwhile
    const stream = sdk.getRecordingStream()
    runtime.isClipDue = stream !== null
    if (stream) setStatus(ctx, RecordingStatus.LISTENING, stream)
  } finally {
    runtime.isMicrophoneOpening = false
  }
}

/** Sends what was recorded. A recording too short to hold any sound delivers no clip, hence "idle". */
export function stopRecording(ctx: AssistantContext): void {
  setStatus(ctx, RecordingStatus.IDLE)
  ctx.sdk.endRecording()
}

export function cancelRecording(ctx: AssistantContext): void {
  ctx.runtime.isClipDue = false
  setStatus(ctx, RecordingStatus.IDLE)
  ctx.sdk.cancelRecording()
}

/** The chat is gone: closes the microphone at once, and ends the agent client once the clip is sent. */
export function endAfterLastClip({ sdk }: AssistantContext): void {
  setTimeout(() => sdk.endSession(), LAST_CLIP_WAIT_MS)
  try {
    sdk.endRecording()
  } catch {
    sdk.endSession()
  }
}
