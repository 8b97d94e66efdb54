import { useAppStore, type SessionContent } from '@/core/store'

/** Whether any session of this tab may have audio that the service has not received. */
export const hasUnsentAudio = () =>
  Object.values(useAppStore.getState().sessionV2ContentById).some(mayMissAudio)

function mayMissAudio({ phase, error, upload_progress, user_status }: SessionContent): boolean {
  return (
    phase === 'recording' ||
    phase === 'paused' ||
    error?.code === 'upload_failed' ||
    upload_progress.success < upload_progress.total ||
    // A recording that a reload cut short was never ended.
    user_status === 'recording_started'
  )
}
