/** A note about the running recording, which a crash leaves behind. */
import { isRecord } from '@common/is-record.ts'
import { crashNote } from '@/core/crash-note'
import { isRecordingEndable, sessionOf, useAppStore } from '@/core/store'

const stored = crashNote('recording-in-progress')

export interface RecordingNote {
  sessionId: string
  /** The length of the audio with a copy on this computer. */
  safeSeconds: number
}

const write = (note: RecordingNote | null) => stored.write(note)

export const clearRecordingNote = () => write(null)

export async function readRecordingNote(): Promise<RecordingNote | null> {
  const note = await stored.read()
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
