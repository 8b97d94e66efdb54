/**
 * Notices that a recording was cut off by a crash, and tells the doctor, who would otherwise go on speaking to nobody.
 * While a recording runs, a note about it is kept beside the local copies of its audio. Unlike the browser's storage, that
 * is on disk at once, and belongs to one doctor.
 */
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { getBlobStore, getHost } from '@/core/platform'
import { withAuthRetry } from '@/core/request'
import { sessionOf, useAppStore } from '@/core/store'
import { formatDuration } from '../format-duration'
import { alertDoctor } from './alert-doctor'
import { whenNotRecorded } from './live-recordings'
import { isRecordingEndable } from './recording-phase'
import { scribeService } from './scribe-service'
import { readSessionDetails } from './session-loader'

const FOLDER = 'recording-in-progress'
const FILE = 'note.json'

interface Note {
  sessionId: string
  /** The length of the audio that a crash can't take: all but the chunk in progress. */
  safeSeconds: number
}

// Without a host, files can't be overwritten.
const canKeepNote = () => getHost() === 'desktop'

function write(note: Note | null): void {
  if (!canKeepNote()) return
  getBlobStore()
    .put(FOLDER, FILE, new TextEncoder().encode(JSON.stringify(note)))
    .catch((error: unknown) => console.error('The running recording could not be noted:', error))
}

async function read(): Promise<Note | null> {
  const store = getBlobStore()
  if (!canKeepNote() || !(await store.has(FOLDER))) return null
  const note = parseJson((await (await store.get(FOLDER, FILE))?.text()) ?? '')
  return isRecord(note) ? (note as unknown as Note) : null
}

/** Keeps the note from the start of a recording until the doctor ends or discards it. */
export function noteWhileRecording(sessionId: string): void {
  let chunks = 0
  write({ sessionId, safeSeconds: 0 })
  const unsubscribe = useAppStore.subscribe(() => {
    const session = sessionOf(sessionId)
    if (!session || !isRecordingEndable(session)) {
      unsubscribe()
      write(null)
    } else if (session.uploaded_chunks.length > chunks) {
      chunks = session.uploaded_chunks.length
      write({ sessionId, safeSeconds: session.session_duration })
    }
  })
}

/** Call when the page loads. Another window's recording may still be running. */
export async function reportCutOffRecording(): Promise<void> {
  const found = await read()
  if (!found) return
  await whenNotRecorded(found.sessionId, async () => {
    const note = await read()
    if (note?.sessionId !== found.sessionId) return
    write(null)
    const { sessionId, safeSeconds } = note
    alertDoctor({ id: 'cut-off-recording', ...describe(safeSeconds) })
    if (!safeSeconds && !(await getBlobStore().has(sessionId))) await makeStartable(sessionId)
  })
}

function describe(safeSeconds: number): { title: string; description: string } {
  const title = 'The last recording was cut off'
  const reason = 'The program stopped unexpectedly'
  if (!safeSeconds) return { title, description: `${reason} before anything was saved. Start it again.` }
  return {
    title: `${title} at ${formatDuration(safeSeconds)}`,
    description: `${reason}. Nothing after that was saved: start a new session to go on recording.`,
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
