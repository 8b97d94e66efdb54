/*
 * Runs the ABHA enrolment SDK in an iframe inside a dialog and turns its result into a patient
 * linked to the session. Once the frame has loaded, the SDK is started in it. Its success callback
 * hands the profile to the save step, which converts it, creates and links the patient, and then
 * closes the dialog. A failed start replaces the frame with an alert, while later failures appear
 * as a notice above the frame, which stays mounted.
 */
import { useState } from 'react'
import { telemetry } from '@/core/telemetry'
import { Button, Dialog, DialogContent, Notice, useLatest } from '@/core/ui'
import { createAndLinkPatient, showPatientWarning } from '../patient-actions'
import { abhaProfileToPatient, type AbhaProfile } from './abha-profile'
import { abhaFrameAttributes, startAbhaSdk } from './abha-sdk'

interface AbhaPatientDialogProps {
  sessionId: string
  open: boolean
  onOpenChange: (open: boolean) => void
}

const TITLE = 'Add patient via ABHA'

/** Enrols a patient through ABHA, India's national health ID, and links them to the session. */
export function AbhaPatientDialog({ sessionId, open, onOpenChange }: AbhaPatientDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        title={TITLE}
        style={{ maxWidth: 520, height: 'min(640px, 90dvh)' }}
        className="flex flex-col gap-3"
      >
        <Enrolment sessionId={sessionId} onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

function Enrolment(props: { sessionId: string; onClose: () => void }) {
  // The SDK gets its callbacks only once.
  const latest = useLatest(props)
  // Once this is set, the frame is no longer rendered. Nothing here clears it, so another attempt
  // needs a fresh mount.
  const [startFailure, setStartFailure] = useState('')
  // The session's own warning shows behind this dialog, so it is repeated in it.
  const [problem, setProblem] = useState<{ message: string; unsaved?: AbhaProfile } | null>(null)

  // Reads the props at call time, because the SDK and the key listener keep the function from the
  // render in which the frame loaded.
  const close = () => latest.current.onClose()
  const report = (error: unknown) => {
    const extra = { session_id: latest.current.sessionId }
    telemetry.error(error, { domain: 'patient', component: 'abha_patient', extra })
  }
  const warn = (message: string) => {
    showPatientWarning(message)
    setProblem({ message })
  }
  const save = async (profile: AbhaProfile) => {
    // Read once before the await, so that the log entry names the session that was saved to, even
    // if the props change meanwhile.
    const { sessionId } = latest.current
    const { body, details } = abhaProfileToPatient(profile)
    // Removes the notice together with its button, so the same profile can't be sent again from
    // there while the request runs.
    setProblem(null)
    if (await createAndLinkPatient(sessionId, body, details)) {
      telemetry.log({ name: 'patient_added', properties: { session_id: sessionId, source: 'abha' } })
      return close()
    }
    // Keeps the profile, so that trying again repeats only the save and not the enrolment.
    setProblem({ message: 'The patient could not be added.', unsaved: profile })
  }
  const start = (frame: HTMLIFrameElement) => {
    try {
      startAbhaSdk(frame, {
        onSuccess(result) {
          const profile = result?.response?.data?.profile
          if (profile) void save(profile)
          else warn('ABHA did not return a profile. Please try again.')
        },
        onError(failure) {
          // An error that is not a string gives false and an empty one gives '', so both fall
          // through to the general message.
          const text = typeof failure?.error === 'string' && failure.error
          const message = text || 'ABHA verification failed. Please try again.'
          report(new Error(message))
          warn(message)
        },
        onAbhaClose: close,
        onSkipAbha: close,
      })
      // The frame has the focus, and its key events never reach the dialog.
      frame.contentWindow?.addEventListener('keydown', (event) => {
        // An Escape that the frame's page has handled itself, or that belongs to an input method's
        // composition, must not close the dialog.
        if (event.key === 'Escape' && !event.defaultPrevented && !event.isComposing) close()
      })
    } catch (error) {
      report(error)
      // An error from the frame is not an instance of this page's Error.
      setStartFailure((error as Partial<Error> | null)?.message || String(error))
    }
  }

  if (startFailure)
    return (
      <p role="alert" className="m-auto text-center text-danger">
        {startFailure}
      </p>
    )
  const unsaved = problem?.unsaved
  return (
    <>
      {problem && (
        <Notice
          tone="danger"
          title={problem.message}
          action={
            unsaved && (
              <Button variant="outline" size="sm" onClick={() => void save(unsaved)}>
                Try again
              </Button>
            )
          }
        />
      )}
      {/* oxlint-disable-next-line react/iframe-missing-sandbox -- the SDK is called directly, from this origin */}
      <iframe
        title={TITLE}
        src="/abha-frame.html"
        {...abhaFrameAttributes()}
        onLoad={(event) => start(event.currentTarget)}
        className="min-h-0 flex-1 rounded-md border"
      />
    </>
  )
}
