/*
 * Shows a running recording as a waveform beside its elapsed time. The levels bypass React state:
 * `LiveWaveform` passes them from the store straight to a listener of `WaveformBars`, while the
 * duration and the paused colour are read through `useSession`.
 */
import { Clock } from 'lucide-react'
import { useCallback } from 'react'
import { sessionOf, useAppStore, useSession } from '@/core/store'
import { cn } from '@/core/ui'
import { formatDuration } from '../format-duration'
import { WaveformBars, type WaveformBarsProps } from './waveform-bars'

/**
 * One shared array, because levels are compared by identity below. A fresh `[]` on each read would
 * look like a change at every store update.
 */
const NO_LEVELS: readonly number[] = []
const levelsOf = (sessionId: string) => sessionOf(sessionId)?.audio_amplitudes ?? NO_LEVELS

/** The session's live input level. */
export function LiveWaveform({ sessionId }: { sessionId: string }) {
  // Memoised by session, so the function stays the same across renders and changes only with
  // `sessionId`.
  const subscribe = useCallback<WaveformBarsProps['subscribe']>(
    (listener) => {
      let last = levelsOf(sessionId)
      // The store reports only later changes, so the listener is given the present levels first.
      listener(last)
      return useAppStore.subscribe(() => {
        const levels = levelsOf(sessionId)
        // The store notifies about unrelated changes too; these stop here. New levels must arrive
        // as a new array, since one changed in place would be skipped.
        if (levels === last) return
        last = levels
        listener(levels)
      })
    },
    [sessionId],
  )
  return (
    <div className="h-8 w-full">
      <WaveformBars subscribe={subscribe} fillWidth idleDots />
    </div>
  )
}

export function SessionDurationText({ sessionId }: { sessionId: string }) {
  // Formatting inside the selector makes the selected value the displayed text; a missing session
  // counts as 0.
  const duration = useSession(sessionId, (session) => formatDuration(session?.session_duration ?? 0))
  return (
    <span
      role="timer"
      aria-label="Recorded time"
      className="inline-flex items-center gap-1.5 font-medium tabular-nums"
    >
      <Clock aria-hidden className="size-4 text-ink-faint" />
      {duration}
    </span>
  )
}

export function LiveRecordingMeter({ sessionId }: { sessionId: string }) {
  const paused = useSession(sessionId, (session) => session?.phase === 'paused')
  return (
    <div className="flex items-center gap-3">
      <div
        className={cn(
          'w-44 rounded-md border bg-surface px-2 py-0.5 transition-colors',
          paused ? 'text-ink-faint' : 'text-recording',
        )}
      >
        <LiveWaveform sessionId={sessionId} />
      </div>
      <SessionDurationText sessionId={sessionId} />
    </div>
  )
}
