/*
 * Lays out status pieces in a two-column grid with fixed sample data. It holds no state, and its
 * one callback does nothing.
 */
import { CircleCheck } from 'lucide-react'
import { AlertBanner, SessionBodySkeleton, SessionToastCard } from '@/core/ui'
import {
  AnalysingAnimation,
  ErrorStateIcon,
  StatusPanel,
  StillThereIllustration,
} from '@/features/editor/status'

/**
 * The literal types from `as const` let the compiler check each name as an icon variant.
 */
const icons = ['upload', 'processing', 'failed', 'notes', 'notes-failed', 'notes-empty'] as const
/**
 * Shared by the warning banner and the destructive card, so the same list can be compared in both.
 */
const listItems = ['Check the microphone', 'Try again']

/** The banners, status displays and skeletons of the session screen. */
export function StatusScreen() {
  // The two cards cover opposite cases: the first passes its own icon and a close handler, the
  // second leaves both out and has a description and list instead. The panel's steps show one each
  // of done, failed and pending.
  return (
    <div className="grid grid-cols-2 items-start gap-4 bg-surface p-6">
      <AlertBanner type="warning" message="The file is large" listHeader="What to do" listItems={listItems} />
      <AlertBanner type="error" message="The upload failed" />
      <SessionToastCard
        variant="success"
        icon={<CircleCheck />}
        title="Uploaded"
        onClose={() => {}}
        autoCloseMs={0}
      />
      <SessionToastCard
        variant="destructive"
        title="No sound"
        description="What to do"
        listItems={listItems}
      />
      <div className="flex flex-wrap gap-3">
        {icons.map((variant) => (
          <ErrorStateIcon key={variant} variant={variant} />
        ))}
      </div>
      <AnalysingAnimation />
      <StatusPanel
        title="Are you still there?"
        illustration={<StillThereIllustration />}
        steps={[
          { label: 'Recording', state: 'done' },
          { label: 'Transcript', state: 'failed' },
          { label: 'Notes', state: 'pending' },
        ]}
      />
      <SessionBodySkeleton />
    </div>
  )
}
