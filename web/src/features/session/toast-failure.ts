import { isOnlyAnotherSessionOnScreen, namePatientIfElsewhere } from '@/core/store'
import { toast } from '@/core/ui'

/**
 * Stays if the doctor has gone on, such as to another session: it looked as if the change had worked. With an `id`, a second
 * try can replace or dismiss it.
 */
export function toastFailure(sessionId: string, message: string, hasGoneOn = false, id = ''): void {
  const untilDismissed = hasGoneOn || isOnlyAnotherSessionOnScreen(sessionId)
  toast.error(namePatientIfElsewhere(sessionId, message, untilDismissed), {
    untilDismissed,
    ...(id && { id }),
  })
}
