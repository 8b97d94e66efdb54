/** Tells the doctor that a crash has cut a recording off. They would otherwise go on speaking to nobody. */
import { getBlobStore } from '@/core/platform'
import { withAuthRetry } from '@/core/request'
import { sessionOf } from '@/core/store'
import { formatDuration } from '../format-duration'
import { alertDoctor } from './alert-doctor'
import { whenNotRecorded } from './live-recordings'
import { clearRecordingNote, readRecordingNote, type RecordingNote } from './recording-note'
import { scribeService } from './scribe-service'
import { readSessionDetails } from './session-loader'

interface CutOffRecording extends RecordingNote {
  /** Some of it is on this computer or at the service. */
  hasAudio: boolean
}

let found: Promise<CutOffRecording | null> | undefined

/** The recording that was running when the previous page or program ended. Another window may still be recording it. */
export const findCutOffRecording = () => (found ??= find())

async function find(): Promise<CutOffRecording | null> {
  const note = await readRecordingNote()
  if (!note) return null
  const { sessionId, safeSeconds } = note
  const hasAudio =
    safeSeconds > 0 || (await getBlobStore().has(sessionId)) || (await hasReachedService(sessionId))
  return { ...note, hasAudio }
}

async function hasReachedService(sessionId: string): Promise<boolean> {
  const status = await withAuthRetry(() => scribeService.getSessionStatus(sessionId), 'get session status')
  return status.success && status.data.audio_files_received > 0
}

/** Call when the page loads. */
export async function reportCutOffRecording(): Promise<void> {
  const cutOff = await findCutOffRecording()
  if (!cutOff) return
  const { sessionId, hasAudio } = cutOff
  await whenNotRecorded(sessionId, async () => {
    if ((await readRecordingNote())?.sessionId !== sessionId) return
    clearRecordingNote()
    alertDoctor({ id: 'cut-off-recording', ...describe(cutOff) })
    if (!hasAudio) await makeStartable(sessionId)
  })
}

function describe({ safeSeconds, hasAudio }: CutOffRecording): { title: string; description: string } {
  const title = 'The last recording was cut off'
  const reason = 'The program stopped unexpectedly'
  const next = 'start a new session to go on recording.'
  if (!hasAudio) return { title, description: `${reason} before anything was saved. Start it again.` }
  if (!safeSeconds) return { title, description: `${reason}. Only the beginning was saved: ${next}` }
  return {
    title: `${title} at ${formatDuration(safeSeconds)}`,
    description: `${reason}. Nothing after that was saved: ${next}`,
  }
}

/** The service believes that it was recorded, and the page would report it as complete. */
async function makeStartable(sessionId: string): Promise<void> {
  await withAuthRetry(
    () => scribeService.patchSessionStatus({ user_status: 'init' }, sessionId),
    'reset a session without audio',
  )
  if (sessionOf(sessionId)) await readSessionDetails(sessionId)
}
