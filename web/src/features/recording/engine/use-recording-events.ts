import { useEffect, useMemo, useRef } from 'react'
import { followRecordings } from './recording-events'

/** For a page that shows recordings which the engine did not start itself. Joins the engine's own subscription. */
export function useRecordingEvents() {
  const stop = useRef<(() => void) | null>(null)
  const events = useMemo(() => {
    const unregister = () => {
      stop.current?.()
      stop.current = null
    }
    const register = () => {
      stop.current ??= followRecordings()
    }
    return { register, unregister }
  }, [])
  useEffect(() => events.unregister, [events])
  return events
}
