import { CircleAlert } from 'lucide-react'
import { useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { sessionRoute } from '@/core/app-constants'
import { recordingSessionId, sessionOf, useAppStore, type SessionError } from '@/core/store'
import { Button, Dialog, DialogContent } from '@/core/ui'
import { dropFailedCreation, getLatestSessionId } from '@/features/recording/engine'

/** Tells the doctor once that the new session could not be created. */
export function CreateSessionFailedDialog({ error }: { error: SessionError }) {
  const navigate = useNavigate()
  const { pathname } = useLocation()
  const [isDismissed, setIsDismissed] = useState(false)

  async function leave(): Promise<void> {
    setIsDismissed(true)
    const failedId = recordingSessionId()
    const latest = sessionOf(failedId)?.patient_details ? null : await getLatestSessionId()
    // The doctor may have started another session while the history was read.
    if (recordingSessionId() !== failedId) return
    // On a waiting patient's page, the next start would record into that patient's session
    if (latest && sessionOf(latest)?.phase !== 'idle') await navigate(sessionRoute(latest), { replace: true })
    else useAppStore.getState().setSessionV2Ui(failedId, { selected_tab: 'transcript' })
  }
  const editSettings = () => {
    setIsDismissed(true)
    void navigate(`${pathname}?modal=user-defaults`, { replace: true })
  }

  return (
    <Dialog open={!isDismissed} onOpenChange={() => void leave()}>
      <DialogContent
        title="Session Creation Failed"
        hideTitle
        size="sm"
        className="flex flex-col items-center pt-8 text-center"
        // It opens unasked, perhaps in mid-sentence. On a button, the next typed space would dismiss it unread.
        onOpenAutoFocus={(event) => {
          event.preventDefault()
          ;(event.target as HTMLElement).focus()
        }}
      >
        <span className="mb-3 grid size-12 place-items-center rounded-full bg-danger-soft text-danger">
          <CircleAlert aria-hidden className="size-6" />
        </span>
        <h2 className="text-lg font-semibold">Failed to create session</h2>
        {error.api_code?.toLowerCase() === 'bad_request' ? (
          <p className="mt-1 text-ink-soft">
            Your current configuration may be invalid. Try updating your languages or templates.{' '}
            <Button variant="link" onClick={editSettings}>
              Edit default settings
            </Button>
          </p>
        ) : (
          <p className="mt-1 text-ink-soft">{error.message}</p>
        )}
        <Button className="mt-5 w-full" onClick={dropFailedCreation}>
          Start new session
        </Button>
      </DialogContent>
    </Dialog>
  )
}
