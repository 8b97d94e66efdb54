import { useEffect, useMemo, useRef } from 'react'
import { followRecordings } from './recording-events'

/** A page's subscription to the recorder's events. It shares the engine's, so no event is counted twice. */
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
