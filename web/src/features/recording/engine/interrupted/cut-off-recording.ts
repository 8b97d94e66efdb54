/** Tells the doctor that a crash has cut a recording off. They would otherwise go on speaking to nobody. */
import { tellDoctor, type Message } from '@/core/messages'
import { getBlobStore } from '@/core/platform'
import { withAuthRetry } from '@/core/request'
import { sessionOf } from '@/core/store'
import { formatDuration } from '../../format-duration'
import { whenNotRecorded } from '../running/live-recordings'
import { pendingCancels } from './pending-cancels'
import { clearRecordingNote, readRecordingNote, type RecordingNote } from './recording-note'
import { scribeService } from '../scribe-service'
import { readSessionDetails } from '../session/session-loader'

interface CutOffRecording extends RecordingNote {
  /** Some of it is on this computer or at the service. Null until the service has answered. */
  hasAudio: boolean | null
}

let found: Promise<CutOffRecording | null> | undefined

/** The recording that was running when the previous page or program ended. Another window may still be recording it. */
const findCutOffRecording = () => (found ??= find())

async function find(): Promise<CutOffRecording | null> {
  const discarded = pendingCancels()
  const note = await readRecordingNote()
  if (!note) return null
  // The program may have ended between the discard and the clearing of the note
  if (discarded.has(note.sessionId)) {
    clearRecordingNote()
    return null
  }
  const hasCopies = note.safeSeconds > 0 || (await getBlobStore().has(note.sessionId))
  return { ...note, hasAudio: hasCopies || null }
}

/** Whether a crash cut this session's recording off after some of it was saved. Null if that can't be found out now. */
export async function wasCutOffWithAudio(sessionId: string): Promise<boolean | null> {
  const cutOff = await findCutOffRecording()
  if (cutOff?.sessionId !== sessionId) return false
  return (cutOff.hasAudio ??= await hasReachedService(sessionId))
}

/** Whether the service has audio of a session. Null if that can't be found out now. */
async function hasReachedService(sessionId: string): Promise<boolean | null> {
  const status = await withAuthRetry(() => scribeService.getSessionStatus(sessionId), 'get session status')
  return status.success ? status.data.audio_files_received > 0 : null
}

/** Call when the page loads, and again when the network is back: what was saved may only be known then. */
export async function reportCutOffRecording(): Promise<void> {
  const cutOff = await findCutOffRecording()
  if (!cutOff) return
  const { sessionId } = cutOff
  const hasAudio = await wasCutOffWithAudio(sessionId)
  await whenNotRecorded(sessionId, async () => {
    if ((await readRecordingNote())?.sessionId !== sessionId) return
    if (hasAudio !== null) clearRecordingNote()
    tellDoctor({ id: 'cut-off-recording', sessionId, isLosing: true, ...describe({ ...cutOff, hasAudio }) })
    if (hasAudio === false) await makeStartable(sessionId)
  })
}

function describe({ safeSeconds, hasAudio }: CutOffRecording): Pick<Message, 'text' | 'details'> {
  const text = 'The last recording was cut off'
  const reason = 'The program stopped unexpectedly'
  const next = 'start a new session to go on recording.'
  if (hasAudio === false) return { text, details: `${reason} before anything was saved. Start it again.` }
  if (hasAudio === null) return { text, details: `${reason}. At most the beginning was saved: ${next}` }
  if (!safeSeconds) return { text, details: `${reason}. Only the beginning was saved: ${next}` }
  return {
    text: `${text} at ${formatDuration(safeSeconds)}`,
    details: `${reason}. Nothing after that was saved: ${next}`,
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
