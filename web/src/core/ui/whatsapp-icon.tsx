/*
 * Draws an icon by nesting one Lucide icon inside another.
 */
import { MessageCircle, Phone } from 'lucide-react'
import { cn } from './cn'

/** A telephone handset in a speech bubble. */
export function WhatsAppIcon({ className }: { className?: string }) {
  // The handset is centred in the bubble's 24-unit box: 7 + 10 / 2 = 12.
  return (
    <MessageCircle aria-hidden className={cn('size-4 shrink-0', className)}>
      <Phone x={7} y={7} size={10} className="size-auto" fill="currentColor" />
    </MessageCircle>
  )
}
