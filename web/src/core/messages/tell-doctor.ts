import { getPlatform } from '../platform'
import { isOnlyAnotherSessionOnScreen, sessionOf, useAppStore } from '../store'
import { toast } from '../ui'

export interface Message {
  /** What happened. Don't name the patient: the system's notification shows it too, and others may read that. */
  text: string
  details?: string | undefined
  /** The session that it is about. */
  sessionId?: string | undefined
  /** "error" if left out. */
  kind?: 'success' | 'info' | 'warning' | 'error'
  /** The doctor has to do something about it. */
  needsDoctor?: boolean
  action?: { label: string; onClick: () => void }
  /** Speech or text is being lost. "in a call": only if another program uses the microphone, which the host knows. */
  isLosing?: boolean | 'in a call'
  /** Removes the message as soon as it is true; checked at every change of the store. */
  isOver?: () => boolean
  /** Replaces an earlier message with the same id. */
  id?: string
}

/**
 * The one way to tell the doctor something about a session. It names the patient if the session is not on screen, or if the
 * message stays, since another session may be on screen by then. It stays until it is closed only if the doctor has to do
 * something. If something is being lost and nobody uses the window, the system shows a notification too.
 */
export function tellDoctor(message: Message): void {
  const { text, details, sessionId, kind = 'error', action, isLosing = false, isOver } = message
  if (isOver?.()) return
  const { id = crypto.randomUUID(), needsDoctor = isLosing === true || action !== undefined } = message
  stopNotifying(id)
  if (isLosing) notifyWhileUnused(id, message)
  toast.show(kind, sessionId ? withPatient(sessionId, text, needsDoctor) : text, {
    id,
    untilDismissed: needsDoctor,
    onDismiss: () => stopNotifying(id),
    ...(details && { description: details }),
    ...(action && { action }),
  })
  if (!isOver) return
  const unsubscribe = useAppStore.subscribe(() => {
    if (!isOver()) return
    unsubscribe()
    stopNotifying(id)
    toast.dismiss(id)
  })
}

function withPatient(sessionId: string, text: string, stays: boolean): string {
  const session = sessionOf(sessionId)
  const isElsewhere = isOnlyAnotherSessionOnScreen(sessionId)
  if (!session || !(isElsewhere || stays)) return text
  const patient = session.ui.patient_being_linked ?? session.patient_details
  const name = patient?.username || (isElsewhere && 'Another session')
  return name ? `${name}: ${text}` : text
}

/** The window keeps the focus while the doctor treats the patient. */
const USED_WITHIN_MS = 10_000
let lastUsedAt = -Infinity
for (const type of ['keydown', 'pointerdown', 'wheel'])
  document.addEventListener(type, () => (lastUsedAt = performance.now()), { capture: true, passive: true })

const isUsed = () => document.hasFocus() && performance.now() - lastUsedAt < USED_WITHIN_MS

/** A notification is only shown for seconds. */
const REPEAT_AFTER_MS = 120_000
const MAX_REPEATS = 3

/** The timers of notifications, by the id of their message. */
const timers = new Map<string, ReturnType<typeof setTimeout>>()

function stopNotifying(id: string): void {
  clearTimeout(timers.get(id))
  timers.delete(id)
}

/** Shows a notification as soon as nobody uses the window. It is repeated only if the message tells when it is over. */
function notifyWhileUnused(id: string, { text, details = '', isLosing, isOver }: Message): void {
  let shown = 0
  const check = () => {
    if (isOver?.()) return
    if (isUsed()) timers.set(id, setTimeout(check, USED_WITHIN_MS))
    else {
      getPlatform()
        .notifier.show(text, { body: details, onlyInCall: isLosing === 'in a call' })
        .catch((error: unknown) => console.error('The notification could not be shown:', error))
      if (isOver && shown++ < MAX_REPEATS) timers.set(id, setTimeout(check, REPEAT_AFTER_MS))
    }
  }
  check()
}
