import { getPlatform } from '@/core/platform'
import { recordingSession, recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { toast } from '@/core/ui'
import { isSessionBusy } from './recording-phase'

interface Alert {
  /** Replaces an earlier alert with the same id. */
  id: string
  title: string
  description: string
  /** Removes the alert as soon as it is true; checked at every change of the store. */
  isOver?: () => boolean
  /** Repeats the notification until it is over, while nobody uses this window: it is only shown for seconds. */
  isRepeated?: boolean
}

const REPEAT_AFTER_MS = 120_000
/** The doctor may have gone to lunch. */
const MAX_REPEATS = 10

/**
 * Says that a recording is not going on as it should. The doctor may be looking at the patient or at another
 * program, so the warning stays on screen, and the system shows a notification too. Others may read that: don't name the
 * patient.
 */
export function alertDoctor({ id, title, description, isOver, isRepeated }: Alert): void {
  toast.warning(title, { id, description, untilDismissed: true })
  notify(title, description)
  if (!isOver) return
  const stopRepeating = isRepeated ? repeatIfAway(title, description) : () => {}
  const unsubscribe = useAppStore.subscribe(() => {
    if (!isOver()) return
    unsubscribe()
    stopRepeating()
    toast.dismiss(id)
  })
}

/** For a recording that the doctor may believe to be of the patient who was chosen before it. */
export function alertIfWithoutPatient(): void {
  const sessionId = recordingSessionId()
  const isOver = () => {
    const { patient_details, ui } = sessionOf(sessionId) ?? {}
    return recordingSessionId() !== sessionId || Boolean(patient_details ?? ui?.patient_being_linked)
  }
  if (isOver()) return
  alertDoctor({
    id: 'recording-without-patient',
    title: 'This recording has no patient',
    description: 'No patient is linked to its session. Add them at the top of the page.',
    isOver,
  })
}

function repeatIfAway(title: string, body: string): () => void {
  let repeats = 0
  // The window keeps the focus while the doctor treats the patient
  let isUsed = false
  const noteUse = () => void (isUsed = true)
  const listening = new AbortController()
  for (const type of ['keydown', 'pointerdown', 'wheel'])
    document.addEventListener(type, noteUse, { capture: true, passive: true, signal: listening.signal })
  const stop = () => {
    clearInterval(timer)
    listening.abort()
  }
  const timer = setInterval(() => {
    if (!isUsed || !document.hasFocus()) notify(title, body)
    isUsed = false
    if (++repeats === MAX_REPEATS) stop()
  }, REPEAT_AFTER_MS)
  return stop
}

export function notify(title: string, body: string, onlyInCall?: boolean): void {
  getPlatform()
    .notifier.show(title, { body, onlyInCall })
    .catch((error: unknown) => console.error('The notification could not be shown:', error))
}

const NOT_STARTED = 'The recording has not started'

/**
 * For a message that only the window shows. After a start by shortcut or from the tray, the doctor may be working in another
 * program, and a teleconsultation is just opening in the browser.
 */
export function notifyNotStartedIfAway(reason: string, isTeleconsultation: boolean): void {
  if (isTeleconsultation || !document.hasFocus()) notify(NOT_STARTED, reason)
}

/** For a session that should have been recorded at once, but that the service refused to create. */
export function alertNotStarted(reason: string): void {
  alertDoctor({
    id: 'recording-not-started',
    title: NOT_STARTED,
    description: reason,
    isOver: () => isSessionBusy(recordingSession(useAppStore.getState())),
  })
}

/**
 * For the microphone check before a start. Its own warning goes after some seconds, while the doctor may already be looking
 * at the patient.
 */
export function alertIfMicrophoneRefused(granted: boolean): void {
  if (!granted) alertNotStarted(useAppStore.getState().warningMessage ?? 'The microphone cannot be used.')
}
