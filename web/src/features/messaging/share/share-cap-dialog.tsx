/*
 * Shows how many of today's WhatsApp shares are used and lets the doctor go on or turn back. It
 * keeps no state of its own: useWhatsAppShare renders it for the 'cap' step, hands it the current
 * count, and swaps in the send dialog when onShare is called.
 */
import { Clock } from 'lucide-react'
import { Button, cn, Dialog, DialogContent, WhatsAppIcon } from '@/core/ui'
import { WHATSAPP_DAILY_LIMIT } from '../daily-counter'

/**
 * An absolute count, not a share of WHATSAPP_DAILY_LIMIT, so it has to move when the limit does.
 * 17 still shows the warning colours, 18 the danger ones.
 */
const NEARLY_USED_UP = 18

interface WhatsAppShareCapDialogProps {
  usedCount: number
  onShare: () => void
  /**
   * The dialog is open for as long as it is mounted, so the parent has to unmount it here.
   */
  onClose: () => void
}

export function WhatsAppShareCapDialog({ usedCount, onShare, onClose }: WhatsAppShareCapDialogProps) {
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        size="sm"
        title="Share on WhatsApp"
        description={`WhatsApp limits high message volumes to prevent accounts from being flagged as spam. Sharing is capped at ${WHATSAPP_DAILY_LIMIT} notes a day to protect your number.`}
        footer={
          <Button onClick={onShare}>
            <WhatsAppIcon />
            Share
          </Button>
        }
      >
        <div
          className={cn(
            'flex items-center justify-between rounded-lg border px-4 py-3',
            usedCount >= NEARLY_USED_UP
              ? 'border-danger-line bg-danger-soft text-danger-strong'
              : 'border-warning-line bg-warning-soft text-warning-strong',
          )}
        >
          <div>
            <p className="text-2xl font-semibold tabular-nums">{`${usedCount} of ${WHATSAPP_DAILY_LIMIT}`}</p>
            <p>shares used today</p>
          </div>
          <p className="flex items-center gap-1.5 text-xs">
            <Clock aria-hidden className="size-3.5" />
            Resets 12:00 AM
          </p>
        </div>
      </DialogContent>
    </Dialog>
  )
}
