import { useState, useSyncExternalStore } from 'react'
import { useCapabilities } from '@/core/platform'
import { onDemand } from '@/core/ui'
import { useToday } from '@/features/queue'
import {
  getWhatsAppDailyCount,
  subscribeWhatsAppDailyCount,
  WHATSAPP_DAILY_LIMIT,
  WHATSAPP_DAILY_WARNING,
} from '../daily-counter'
import type { SharedNote } from './send-via-whatsapp-dialog'
import { WhatsAppShareCapDialog } from './share-cap-dialog'

const SendViaWhatsAppDialog = onDemand(
  async () => (await import('./send-via-whatsapp-dialog')).SendViaWhatsAppDialog,
)

/** What a Share button needs, and the dialogs that it opens. Null on a host without WhatsApp. */
export function useWhatsAppShare() {
  const isAvailable = useCapabilities().has('whatsapp-linked-device')
  const count = useSyncExternalStore(subscribeWhatsAppDailyCount, getWhatsAppDailyCount)
  // The count resets at midnight, without a notification.
  useToday()
  // The note is bound at the click: the active tab can change under an open dialog.
  const [sharing, setSharing] = useState<{ note: SharedNote; step: 'cap' | 'send' } | null>(null)
  const close = () => {
    sharing?.note.onClose?.()
    setSharing(null)
  }

  if (!isAvailable) return null
  const limitReached = count >= WHATSAPP_DAILY_LIMIT
  return {
    limitReached,
    tooltip: limitReached
      ? 'Daily WhatsApp share limit reached · Resets 12:00 AM'
      : `${WHATSAPP_DAILY_LIMIT - count} of ${WHATSAPP_DAILY_LIMIT} WhatsApp shares left today`,
    onSendWhatsApp(note: SharedNote) {
      SendViaWhatsAppDialog.preload()
      setSharing({ note, step: count >= WHATSAPP_DAILY_WARNING ? 'cap' : 'send' })
    },
    dialog:
      sharing?.step === 'cap' ? (
        <WhatsAppShareCapDialog
          usedCount={count}
          onShare={() => setSharing({ ...sharing, step: 'send' })}
          onClose={close}
        />
      ) : (
        sharing && <SendViaWhatsAppDialog note={sharing.note} onClose={close} />
      ),
  }
}
