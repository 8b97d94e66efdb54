import { tellDoctor } from '@/core/messages'
import { sessionOf } from '@/core/store'
import { formatDateTime } from '@/core/ui'
import { isRecordingEndable } from '../recording-phase'

const CHECK_MS = 2000
const SHORTEST_SLEEP = 30

/**
 * Tells the doctor if the computer sleeps during a recording, for example because its lid is closed. The clock then jumps. It
 * also jumps while a print dialog blocks the page, but then no sound is lost, and the recording catches up.
 */
export function warnOfSleep(sessionId: string): void {
  let checkedAt = Date.now()
  let heard = 0
  /** In seconds. */
  let missing = 0
  let wokeAt = 0
  const timer = setInterval(() => {
    const session = sessionOf(sessionId)
    if (!session || !isRecordingEndable(session)) return clearInterval(timer)
    const now = Date.now()
    const passed = (now - checkedAt) / 1000
    const surplus = session.session_duration - heard - passed
    checkedAt = now
    heard = session.session_duration
    if (session.phase !== 'recording') {
      missing = 0
    } else if (passed > SHORTEST_SLEEP) {
      missing = -surplus
      wokeAt = now
    } else if (surplus > 0.5) {
      missing -= surplus
    } else {
      if (missing > SHORTEST_SLEEP) report(sessionId, wokeAt - missing * 1000, wokeAt)
      missing = 0
    }
  }, CHECK_MS)
}

function report(sessionId: string, from: number, to: number): void {
  const [start, end] = [from, to].map((time) => formatDateTime(time).time)
  tellDoctor({
    id: 'slept-while-recording',
    sessionId,
    kind: 'warning',
    needsDoctor: true,
    text: 'Part of the visit was not recorded',
    details: `The computer was asleep from ${start} to ${end}, for example with its lid closed. The recording now goes on.`,
  })
}
