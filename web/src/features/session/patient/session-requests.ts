/*
 * Sends two changes of a session's patient data to the server, both through `withAuthRetry`.
 * Writing the patient rethrows a failure after logging it, so its caller must catch. Removing the
 * linked context answers false when the server does not agree, and empties the store's copy only
 * once it has.
 */
import { withAuthRetry } from '@/core/request'
import { changeSession, sessionOf, type SessionPatient } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { scribeService } from '@/features/recording/engine'

/** Writes the session's short copy of its patient; null unlinks. */
export async function addPatientToSession(sessionId: string, patient: SessionPatient | null) {
  const patch = { patient_details: patient ? toPatientDetails(patient) : {} }
  try {
    return await withAuthRetry(
      () => scribeService.patchSessionStatus(patch, sessionId),
      'patch patient details to session',
    )
  } catch (error) {
    console.error('Error patching patient details to session:', error)
    const extra = { action: 'patient_update', session_id: sessionId }
    telemetry.error(error, { domain: 'api', component: 'morvane', extra })
    throw error
  }
}

function toPatientDetails({ oid, username, age, biologicalSex, mobile }: SessionPatient) {
  // Keeps the digits alone: "+44 20-7" becomes "44207" and is sent as the number 44207. Text
  // without a digit leaves an empty string, so the field is omitted; `Number('')` would send 0.
  const digits = mobile?.replace(/\D/g, '')
  return {
    oid,
    name: username,
    // An unknown age is stored as 0, and would read as a newborn's
    ...(age && { age: String(age) }),
    gender: biologicalSex,
    ...(digits && { mobile: Number(digits) }),
  }
}

interface LinkedContext {
  past_sessions?: { session_id: string }[] | null
  visits?: { visit_id: string }[] | null
  attachments?: { id: string }[] | null
}

/** Removes a patient's past sessions, visits and attachments from the session. False when that failed. */
export async function clearPatientContext(sessionId: string, patient_oid: string): Promise<boolean> {
  // A session that is not in the store, or has no context, counts as one with nothing linked.
  const { past_sessions, visits, attachments }: LinkedContext = sessionOf(sessionId)?.session_context ?? {}
  const context = {
    ...(past_sessions?.length && { past_sessions: past_sessions.map(({ session_id }) => session_id) }),
    ...(visits?.length && { visits: visits.map(({ visit_id }) => ({ visit_id })) }),
    ...(attachments?.length && { attachments: attachments.map(({ id }) => ({ id, patient_oid })) }),
  }
  // With nothing linked there is nothing to ask of the server, and this counts as success.
  if (Object.keys(context).length === 0) return true
  const { ok } = await withAuthRetry(
    () => scribeService.removeSessionContext({ txn_id: sessionId, context }),
    'remove session context',
  )
  if (!ok) return false
  // Runs only after the server agreed, so a failed removal keeps the lists that another attempt
  // needs.
  changeSession(sessionId, { session_context: {} })
  return true
}
