import { tellDoctor } from '@/core/messages'
import { sessionOf } from '@/core/store'
import { toast } from '@/core/ui'
import { isRecordingEndable } from '../recording-phase'

const ALERT = 'microphone-lost'

let silentSession: string | null = null

/** Such a session is silent because it has no microphone, not because nobody speaks. */
export const hasLostMicrophone = (sessionId: string) => silentSession === sessionId

/** The microphone of a recording was lost and no other can be opened, or one is back. */
export function reportMicrophone(sessionId: string, isConnected: boolean): void {
  silentSession = isConnected ? null : sessionId
  if (!isRecordingEndable(sessionOf(sessionId))) return
  if (isConnected) {
    toast.dismiss(ALERT)
    const isRecording = sessionOf(sessionId)?.phase === 'recording'
    tellDoctor({
      sessionId,
      kind: 'success',
      text: `The microphone is back. ${isRecording ? 'You are being recorded again.' : 'The recording is still paused.'}`,
    })
    return
  }
  tellDoctor({
    id: ALERT,
    sessionId,
    isLosing: true,
    text: 'No microphone, so you are not being recorded',
    details:
      'Connect a microphone, or allow its use in the system settings. The recording then goes on by itself.',
    isOver: () => !hasLostMicrophone(sessionId) || !isRecordingEndable(sessionOf(sessionId)),
  })
}
