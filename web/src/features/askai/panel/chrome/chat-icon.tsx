import { useId } from 'react'
import { cn, SPARKLE_PATH } from '@/core/ui'

interface AskAiChatIconProps {
  size?: number
  className?: string
  isOnline?: boolean
  /** Inverts the colours, for a coloured background. */
  isOnGradient?: boolean
}

const BUBBLE_PATH = 'M8 3h7a6 6 0 0 1 6 6v5a6 6 0 0 1-6 6H7.5l-4.2 2.4a.9.9 0 0 1-1.3-.8V9a6 6 0 0 1 6-6Z'

/** The Ask AI logo: a speech bubble with a sparkle, and a dot that shows whether the computer is online. */
export function AskAiChatIcon({
  size = 18,
  className,
  isOnline = true,
  isOnGradient = false,
}: AskAiChatIconProps) {
  const gradient = useId()
  return (
    <svg
      viewBox="0 0 24 24"
      aria-hidden
      className={cn('shrink-0', className)}
      style={{ width: size, height: size }}
    >
      <linearGradient id={gradient} x1="0" y1="1" x2="1" y2="0">
        <stop stopColor="var(--color-primary)" />
        <stop offset="1" stopColor="var(--color-primary-400)" />
      </linearGradient>
      <path d={BUBBLE_PATH} fill={isOnGradient ? 'white' : `url(#${gradient})`} />
      <path
        d={SPARKLE_PATH}
        transform="translate(5.5 5.5) scale(.5)"
        fill={isOnGradient ? 'var(--color-primary)' : 'white'}
      />
      <circle
        cx="20"
        cy="4"
        r="3.2"
        stroke="white"
        strokeWidth="1.5"
        className={isOnline ? 'fill-success' : 'fill-ink-faint'}
      />
    </svg>
  )
}
