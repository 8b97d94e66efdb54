import { isOnlyAnotherSessionOnScreen } from './reloadable-texts'
import { sessionOf } from './session-selectors'

/**
 * The text of a message about a session's work that has taken a while. If the doctor has gone on to another session
 * since, it says whom it is about: "Ravi Sample: Copied to note". So does a message that stays until then.
 */
export function namePatientIfElsewhere(sessionId: string, text: string, stays = false): string {
  const session = sessionOf(sessionId)
  const isElsewhere = isOnlyAnotherSessionOnScreen(sessionId)
  if (!session || !(isElsewhere || stays)) return text
  const patient = session.ui.patient_being_linked ?? session.patient_details
  const name = patient?.username || (isElsewhere && 'Another session')
  return name ? `${name}: ${text}` : text
}
