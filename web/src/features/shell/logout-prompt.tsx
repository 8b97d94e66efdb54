import { create } from 'zustand'
import { sleep } from '@common/sleep.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { isRecordingLive, logout } from '@/core/request'
import { recordingSession, recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { ConfirmDialog, toast } from '@/core/ui'
import { finishAllSaves } from '@/features/note'
import { endRecording, isRecordingEndable, PROCESSING_FAILED } from '@/features/recording/engine'
import { sendPendingRecords } from '@/features/records'
import { hasGeneratedDraft } from '@/features/templates'

const useIsAsking = create<boolean>(() => false)
const useUnsavedPrompt = create(() => ({ open: false, description: '' }))
const TOAST_ID = 'logout'
const SAVE_LIMIT_MS = 5000
const UNSAVED =
  'A note or recording could not be saved, published or sent yet. Whatever is missing is lost if you log out now.'
const UNSENT_RECORDS =
  'Some medical record uploads or changes have not been sent. They are lost if you log out now.'
const UNSAVED_TEMPLATE = 'A generated template is not saved yet. It is lost if you log out now.'

/** Signs out, but asks first when that would cut off a recording or lose unsaved changes. */
export function requestLogout(): void {
  if (isRecordingLive()) useIsAsking.setState(true)
  else void saveAndLogout()
}

async function saveAndLogout(): Promise<void> {
  // Records go first: the page stays usable during that wait, and what is typed meanwhile has to be saved too
  const areRecordsSent = await sendPendingRecords(SAVE_LIMIT_MS)
  // An editor saves one tick after it loses the focus, and the application menu does not take the focus
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  await sleep(0)
  const areNotesSaved = await withTimeLimit(SAVE_LIMIT_MS, saveNotes).catch(() => false)
  // A recording may have started meanwhile
  if (isRecordingLive()) return useIsAsking.setState(true)
  const losses = [
    !areNotesSaved && UNSAVED,
    !areRecordsSent && UNSENT_RECORDS,
    hasGeneratedDraft() && UNSAVED_TEMPLATE,
  ].filter(Boolean)
  if (!losses.length) return logout()
  useUnsavedPrompt.setState({ open: true, description: losses.join(' ') })
}

/** What may not be cut off, such as unsaved typing or a publish, also blocks the page's unload. */
const isSafeToLeave = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))

/** What was typed last may not be queued yet: the session's context is read again before it is written. */
async function saveNotes(signal: AbortSignal): Promise<boolean> {
  while (!isSafeToLeave() && !signal.aborted) {
    if (!(await finishAllSaves())) return false
    await sleep(50)
  }
  return finishAllSaves()
}

async function endRecordingAndLogout(): Promise<void> {
  const sessionId = recordingSessionId()
  const isEndable = () => isRecordingEndable(recordingSession(useAppStore.getState()))
  toast.info('Sending the recording before you are logged out…', { id: TOAST_ID, untilDismissed: true })
  await endRecording(sessionId)
  // A recording that was ended earlier may still be uploading.
  while (isRecordingLive() && !isEndable()) await sleep(200)

  const failure = sessionOf(sessionId)?.error
  toast.dismiss(TOAST_ID)
  if (failure && failure.code !== PROCESSING_FAILED.code)
    toast.error('The recording could not be sent, so you are still logged in.')
  else if (!isEndable()) await saveAndLogout()
}

export function LogoutPrompt() {
  return (
    <>
      <ConfirmDialog
        open={useIsAsking()}
        onOpenChange={(open) => useIsAsking.setState(open)}
        variant="destructive"
        title="Log out during a recording?"
        description="The recording will be ended and sent first."
        confirmText="End and log out"
        onConfirm={() => void endRecordingAndLogout()}
      />
      <ConfirmDialog
        {...useUnsavedPrompt()}
        onOpenChange={(open) => useUnsavedPrompt.setState({ open })}
        variant="destructive"
        title="Log out with unsaved changes?"
        confirmText="Log out anyway"
        onConfirm={() => void logout()}
      />
    </>
  )
}
