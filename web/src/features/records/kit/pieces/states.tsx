/*
 * Provides what a records panel shows when it has no content: a message, an empty state, a loading
 * skeleton or an error with a retry. The full-panel states are built on `PanelState`, which takes
 * a picture, a heading, a text and optional actions. Both it and `PanelMessage` are status
 * regions, so assistive technology can announce them. Only `TabLoadError` keeps state, for the
 * time a retry takes.
 */
import { RotateCw } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { Button, cn, Spinner } from '@/core/ui'
import { Skeleton } from '../controls/skeleton'
import { Typography } from '../controls/typography'
import { EmptyStateArt, LoadErrorArt, NoPatientArt, NoRecordsArt } from './art'

interface PanelStateProps {
  art: ReactNode
  heading: string
  text: string
  /** The available actions. */
  children?: ReactNode
}

/** Fills a panel that has nothing else to show. */
export function PanelState({ art, heading, text, children }: PanelStateProps) {
  return (
    <div role="status" className="flex size-full flex-1 flex-col items-center justify-center p-6 text-center">
      {art}
      <Typography variant="heading" className="mt-4">
        {heading}
      </Typography>
      <Typography variant="muted" className="mt-1 max-w-sm text-balance">
        {text}
      </Typography>
      {children && <div className="mt-4">{children}</div>}
    </div>
  )
}

/** A line in the middle of a panel or a list, beside a spinner while `busy`. */
export function PanelMessage({ busy, children }: { busy?: boolean; children?: ReactNode }) {
  // Without children the spinner stands alone, so it is larger and the region is named "Loading".
  // With children their text does that work and the spinner keeps its default size.
  return (
    <div
      role="status"
      aria-label={children ? undefined : 'Loading'}
      className="flex size-full min-h-24 flex-1 items-center justify-center gap-2 p-6 text-center text-ink-soft"
    >
      {busy && <Spinner className={children ? undefined : 'size-8 text-primary'} />}
      {children}
    </div>
  )
}

export const EmptyState = () => (
  <PanelState
    art={<EmptyStateArt />}
    heading="Select a record or search"
    text="Pick a record on the left to see its vitals or use the search bar."
  />
)

/** It offers no control for `onUpload`: files are uploaded from the Session Context tab. */
export const NoRecordsState = (_props: { onUpload?: () => void }) => (
  <PanelState
    art={<NoRecordsArt />}
    heading="No records found"
    text="We could not find any records for this patient."
  />
)

export const NoPatientState = () => (
  <PanelState
    art={<NoPatientArt />}
    heading="No patient selected"
    text="Select a patient to view their medical records."
  />
)

/**
 * The rows never change order or number, so the index is good enough as a key.
 */
const PLACEHOLDER_ROWS = Array.from({ length: 14 }, (_, index) => index)

/**
 * Imitates the layout to come, with a sidebar of placeholder rows beside the message. The
 * patient's name is added to the text only when it is known.
 */
export function RecordsLoadingState({ patientName }: { patientName?: string }) {
  return (
    <div className="flex size-full min-h-0 flex-1">
      <div className="w-64 shrink-0 space-y-4 overflow-hidden border-r p-3">
        {PLACEHOLDER_ROWS.map((row) => (
          <div key={row} className="flex items-center gap-3">
            <Skeleton variant="card" width={36} height={36} />
            <div className="flex-1 space-y-2 text-xs">
              <Skeleton variant="text" width="80%" />
              <Skeleton variant="text" width="45%" />
            </div>
          </div>
        ))}
      </div>
      <PanelState
        art={<Spinner className="size-11 text-primary" />}
        heading="Loading records..."
        text={patientName ? `Fetching ${patientName}'s medical history` : 'Fetching medical history'}
      />
    </div>
  )
}

/**
 * Without `onRetry` no button is shown, just the message.
 */
export function TabLoadError({ onRetry }: { onRetry?: () => unknown }) {
  const [isRetrying, setRetrying] = useState(false)
  // Never rejects, because errors are caught here; that is why the click handler can discard its
  // promise.
  async function retry() {
    // Set before the call so that the button is disabled while the retry is pending and can't
    // start a second one.
    setRetrying(true)
    try {
      // Awaiting works for a plain return value as well as a promise, but the button stays busy
      // only as long as a returned promise is pending.
      await onRetry?.()
    } catch {
      // The caller shows the outcome.
    } finally {
      // Runs after success and failure alike, so a failed retry can be tried again.
      setRetrying(false)
    }
  }
  return (
    <PanelState
      art={<LoadErrorArt />}
      heading="Something went wrong"
      text="We ran into an error when fetching records. Please retry or contact support if the problem persists."
    >
      {onRetry && (
        <Button variant="outline" disabled={isRetrying} onClick={() => void retry()}>
          <RotateCw className={cn(isRetrying && 'animate-spin')} />
          {isRetrying ? 'Retrying…' : 'Retry'}
        </Button>
      )}
    </PanelState>
  )
}
