import { isRecordingEndable, recordingSession, useAppStore } from '@/core/store'

let ending = 0

/** Postpones the sign-out of an expired login during this work, such as sending the end of a recording. */
export async function keepSignedInDuring<T>(work: () => Promise<T>): Promise<T> {
  ending++
  try {
    return await work()
  } finally {
    ending--
  }
}

/** True if a sign-out now would lose audio: a recording is running, paused or being ended. */
export function isRecordingLive(): boolean {
  return ending > 0 || isRecordingEndable(recordingSession(useAppStore.getState()))
}
