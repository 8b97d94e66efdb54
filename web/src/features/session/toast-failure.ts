import { isOnlyAnotherSessionOnScreen, namePatientIfElsewhere } from '@/core/store'
import { toast } from '@/core/ui'

/** Stays if the doctor has gone on to another session: this one looked as if the change had worked. */
export const toastFailure = (sessionId: string, message: string) =>
  toast.error(namePatientIfElsewhere(sessionId, message), {
    untilDismissed: isOnlyAnotherSessionOnScreen(sessionId),
  })
