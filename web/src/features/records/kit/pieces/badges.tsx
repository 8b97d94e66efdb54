/*
 * Renders the small badges for the state of a record and for a high or low status. `Badge` picks
 * the art by its variant, and the art components are exported so that they can be used on their
 * own as well. The imported `Badge` is renamed to `Tag` because the name is taken here.
 */
import { Sparkles, TriangleAlert } from 'lucide-react'
import { memo } from 'react'
import { cn, Spinner, Badge as Tag } from '@/core/ui'
import { SmartBadgeIcon } from './art'

const frame = 'inline-flex h-6 shrink-0 items-center gap-1 text-xs font-medium whitespace-nowrap'

export const UploadingBadgeArt = () => (
  <span className={cn(frame, 'text-info')}>
    <Spinner className="size-3" />
    Uploading
  </span>
)

/**
 * The badge is laid out at this width and then zoomed, so its text and icon scale along. A `size`
 * of 178 gives a zoom of 2, and the default gives 1.
 */
const ANALYSING_WIDTH = 89

/** `size` is its width; the height follows. */
export const AnalysingBadgeArt = ({ size = ANALYSING_WIDTH }: { size?: number }) => (
  <span
    className={cn(frame, 'justify-center rounded-md bg-warning-soft text-warning-strong')}
    style={{ width: ANALYSING_WIDTH, zoom: size / ANALYSING_WIDTH }}
  >
    <Sparkles aria-hidden className="size-3" />
    Analysing
  </span>
)

export const UploadFailedBadgeArt = () => (
  <span className={cn(frame, 'text-danger')}>
    <TriangleAlert aria-hidden className="size-3.5" />
    Upload failed
  </span>
)

/** The upload or analysis state of a record. Any other variant is the smart mark with the label. */
export const Badge = memo(function Badge({ variant, label }: { variant: string; label?: string }) {
  // The three named variants have fixed texts and ignore `label`.
  if (variant === 'uploading') return <UploadingBadgeArt />
  if (variant === 'analysing') return <AnalysingBadgeArt />
  if (variant === 'upload_failure') return <UploadFailedBadgeArt />
  return (
    <span className={cn(frame, 'text-success-strong')}>
      <SmartBadgeIcon />
      {label}
    </span>
  )
})

/**
 * Any status other than 'high' or 'low' renders nothing.
 */
export function StatusBadge({ status }: { status: string }) {
  if (status === 'high') return <Tag tone="danger">HIGH</Tag>
  return status === 'low' ? <Tag tone="warning">LOW</Tag> : null
}
