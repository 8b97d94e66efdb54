import { useCallback } from 'react'
import { telemetry } from '@/core/telemetry'
import { useParams } from 'react-router'

/** A function that logs usage events under a prefix, with the id of the session on screen. */
export function useEditorEvents(prefix: 'editor' | 'vital' | 'line_item' | 'ip_suggested_procedure') {
  const { id = '' } = useParams()
  return useCallback(
    (action: string, properties?: Record<string, unknown>) =>
      telemetry.log(`${prefix}_${action}`, { session_id: id, ...properties }),
    [prefix, id],
  )
}
