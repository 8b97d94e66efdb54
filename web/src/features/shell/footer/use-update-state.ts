/*
 * Turns the updater's four events into one state that holds the latest step, or null before the
 * first event.
 */
import { useEffect, useState } from 'react'
import { useAppUpdates } from '@/core/platform'

export type UpdateState =
  | { step: 'available'; version: string }
  | { step: 'downloading'; percent: number }
  | { step: 'ready' | 'installing' }

export function useUpdateState(): UpdateState | null {
  const updates = useAppUpdates()
  const [state, setState] = useState<UpdateState | null>(null)
  useEffect(() => {
    // Each subscription returns its own stop function. All are called on unmount or when updates
    // changes, so no event is handled twice.
    const stops = [
      updates.onUpdateAvailable(({ version }) => setState({ step: 'available', version })),
      updates.onUpdateProgress(({ percent }) => setState({ step: 'downloading', percent })),
      updates.onUpdateReady(() => setState({ step: 'ready' })),
      updates.onUpdateInstalling(() => setState({ step: 'installing' })),
    ]
    return () => stops.forEach((stop) => stop())
  }, [updates])
  return state
}
