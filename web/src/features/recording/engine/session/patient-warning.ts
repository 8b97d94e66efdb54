import { tellDoctor } from '@/core/messages'
import { recordingSessionId, sessionOf, type SessionContent, type SessionPatient } from '@/core/store'

/** Of the messages about a session's patient, which go once the doctor changes the patient here. */
export const patientToastId = (sessionId: string) => `patient-${sessionId}`

/** Call when a session may no longer be about the patient by whose name the doctor knows it, or not only. */
export function warnOfPatient(sessionId: string, name = 'this patient'): void {
  tellDoctor({
    text: `Check the patient and the context of ${name}'s visit`,
    details: 'They may have been changed on another computer, or belong to somebody else.',
    kind: 'warning',
    needsDoctor: true,
    id: patientToastId(sessionId),
  })
}

/** Call when a session has been read for its page or its recording. Another computer may have replaced its patient. */
export function warnIfForAnother(
  sessionId: string,
  before: SessionContent | undefined,
  patient: SessionPatient | null | undefined,
): boolean {
  const shown = before?.patient_details
  if (!shown?.oid || !patient?.oid || patient.oid === shown.oid || before?.ui.is_patient_changing)
    return false
  warnOfPatient(sessionId, shown.username)
  return true
}

/** For a recording that the doctor may believe to be of the patient who was chosen before it. */
export function tellIfWithoutPatient(): void {
  const sessionId = recordingSessionId()
  tellDoctor({
    id: 'recording-without-patient',
    sessionId,
    kind: 'warning',
    needsDoctor: true,
    text: 'This recording has no patient',
    details: 'Add them at the top of its page.',
    isOver() {
      const { patient_details, ui } = sessionOf(sessionId) ?? {}
      return recordingSessionId() !== sessionId || Boolean(patient_details ?? ui?.patient_being_linked)
    },
  })
}
