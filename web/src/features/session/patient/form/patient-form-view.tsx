import { useRef, useState } from 'react'
import { tellDoctor } from '@/core/messages'
import { recordingSessionId, sessionOf, type SessionPatient } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import { useIsMounted } from '@/core/ui'
import { isRecordingEndable, whenCreated } from '@/features/recording/engine'
import { createPatient, unlinkPatient, updatePatient } from '../patient-actions'
import type { PatientFormValues } from './form-values'
import { PatientForm } from './patient-form'

interface PatientFormViewProps {
  sessionId: string
  /** The linked patient when editing, null when adding. */
  patient: SessionPatient | null
  isFullProfile: boolean
  /** An earlier change is still being saved, so `patient` is out of date. */
  isChanging: boolean
  searchValue: string
  onClose: () => void
  onStartRecording: (() => void) | undefined
}

/** Whether the doctor has opened or started another consultation since `recordingId` was the current one. */
async function hasMovedOn(sessionId: string, recordingId: string): Promise<boolean> {
  const ownIds = [recordingId, await whenCreated(sessionId)]
  const currentId = recordingSessionId()
  return !ownIds.includes(currentId) || isRecordingEndable(sessionOf(currentId))
}

/** "Save and start" starts nothing if the patient could not be saved. */
function warnNotStarted(): void {
  const sessionId = recordingSessionId()
  const isOver = () => {
    const session = sessionOf(sessionId)
    const hasPatient = Boolean(session?.patient_details ?? session?.ui.patient_being_linked)
    return hasPatient || isRecordingEndable(session) || recordingSessionId() !== sessionId
  }
  if (isOver()) return
  tellDoctor({
    id: 'recording-not-started',
    text: 'The recording has not started',
    details: 'The new patient could not be added. Try again, or start without them.',
    sessionId,
    isLosing: true,
    isOver,
  })
}

/** The form, connected to the directory and the session. */
export function PatientFormView(props: PatientFormViewProps) {
  const { sessionId, onStartRecording } = props
  const [isSaving, setIsSaving] = useState(false)
  // The edited patient stays on screen while the popover fades out after an unlink.
  const [shown, setShown] = useState({ patient: props.patient, isFullProfile: props.isFullProfile })
  if (!shown.isFullProfile && props.patient && props.patient !== shown.patient)
    setShown({ patient: props.patient, isFullProfile: props.isFullProfile })
  const { patient } = shown

  const isMounted = useIsMounted()
  const form = useRef({})

  const run = async (action: Promise<boolean>) => {
    setIsSaving(true)
    const isDone = await action
    setIsSaving(false)
    if (isDone && isMounted()) props.onClose()
    return isDone
  }
  const save = async (values: PatientFormValues, andStart: boolean) => {
    if (andStart)
      telemetry.log({ name: 'patient_save_and_start_clicked', properties: { session_id: sessionId } })
    const recordingId = recordingSessionId()
    const isSaved = await run(
      patient ? updatePatient(sessionId, values, patient) : createPatient(sessionId, values, form.current),
    )
    if (!andStart) return
    // A late start would end the next patient's recording, and record their consultation into this session.
    if (await hasMovedOn(sessionId, recordingId)) logBlocked('start_recording', sessionId, 'superseded')
    else if (isSaved) onStartRecording?.()
    else warnNotStarted()
  }

  return (
    <PatientForm
      searchValue={props.searchValue}
      initialPatient={patient}
      isSaving={isSaving || (patient !== null && props.isChanging)}
      canStartRecording={onStartRecording !== undefined}
      onClose={props.onClose}
      onSave={(values, andStart) => void save(values, andStart)}
      onUnlink={() => void run(unlinkPatient(sessionId, patient?.oid ?? ''))}
    />
  )
}
