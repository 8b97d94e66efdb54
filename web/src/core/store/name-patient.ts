import { isOnlyAnotherSessionOnScreen } from './reloadable-texts'
import { sessionOf } from './session-selectors'

/**
 * The text of a message about a session's work that has taken a while. If the doctor has gone on to another session
 * since, it says whom it is about: "Ravi Sample: Copied to note".
 */
export function namePatientIfElsewhere(sessionId: string, text: string): string {
  const session = sessionOf(sessionId)
  if (!session || !isOnlyAnotherSessionOnScreen(sessionId)) return text
  const patient = session.ui.patient_being_linked ?? session.patient_details
  return `${patient?.username || 'Another session'}: ${text}`
}
