import { getPlatform } from '@/core/platform'
import { toast } from '@/core/ui'

/**
 * Says that a recording is not going on as it should. The doctor may be looking at the patient or at another
 * program, so the warning stays on screen, and the system shows a notification too. It may be read by others: don't
 * name the patient.
 */
export function alertDoctor(id: string, title: string, description: string): void {
  toast.warning(title, { id, description, untilDismissed: true })
  getPlatform()
    .notifier.show(title, { body: description })
    .catch((error: unknown) => console.error('The notification could not be shown:', error))
}
