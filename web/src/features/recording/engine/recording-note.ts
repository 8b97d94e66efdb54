/**
 * A note about the running recording, kept beside the local copies of its audio. A crash leaves it behind. Unlike the
 * browser's storage it is on disk at once, and belongs to one doctor.
 */
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { getBlobStore, getHost } from '@/core/platform'
import { isRecordingEndable, sessionOf, useAppStore } from '@/core/store'

const FOLDER = 'recording-in-progress'
const FILE = 'note.json'

export interface RecordingNote {
  sessionId: string
  /** The length of the audio with a copy on this computer. */
  safeSeconds: number
}

// Without a host, files can't be overwritten.
const canKeepNote = () => getHost() === 'desktop'

function write(note: RecordingNote | null): void {
  if (!canKeepNote()) return
  getBlobStore()
    .put(FOLDER, FILE, new TextEncoder().encode(JSON.stringify(note)))
    .catch((error: unknown) => console.error('The running recording could not be noted:', error))
}

export const clearRecordingNote = () => write(null)

export async function readRecordingNote(): Promise<RecordingNote | null> {
  const store = getBlobStore()
  if (!canKeepNote() || !(await store.has(FOLDER))) return null
  const note = parseJson((await (await store.get(FOLDER, FILE))?.text()) ?? '')
  return isRecord(note) ? (note as unknown as RecordingNote) : null
}

let running: { sessionId: string; chunks: number; cutAt: number } | null = null

/** Keeps the note from the start of a recording until the doctor ends or discards it. */
export function noteWhileRecording(sessionId: string): void {
  const own = { sessionId, chunks: 0, cutAt: 0 }
  running = own
  write({ sessionId, safeSeconds: 0 })
  const unsubscribe = useAppStore.subscribe(() => {
    const session = sessionOf(sessionId)
    if (isRecordingEndable(session)) {
      if (session!.uploaded_chunks.length === own.chunks) return
      own.chunks = session!.uploaded_chunks.length
      own.cutAt = session!.session_duration
      return
    }
    unsubscribe()
    if (running !== own) return
    running = null
    write(null)
  })
}

/** Call when a chunk has its copy on this computer. */
export function noteSafeAudio(sessionId: string): void {
  if (running?.sessionId === sessionId) write({ sessionId, safeSeconds: running.cutAt })
}
