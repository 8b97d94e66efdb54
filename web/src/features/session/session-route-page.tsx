/*
 * Opens the session named by the `id` query parameter, if any.
 */
import { useSearchParams } from 'react-router'
import { SessionScreen } from './session-screen'

export function SessionRoutePage() {
  const [search] = useSearchParams()
  return <SessionScreen sessionId={search.get('id') ?? undefined} />
}
