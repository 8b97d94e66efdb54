import { clientSlot } from './kit/binding/client-slot'

/**
 * For sign-out: drops the page's client, and removes the workspace's records from the local database whether
 * or not there was one. Those of other workspaces stay. Never rejects.
 */
export async function resetRecordsClient(workspaceId?: string): Promise<void> {
  clientSlot.current = null
  try {
    const { clearAllVitalTrends } = await import('./kit/binding/trend-cache')
    clearAllVitalTrends()
    if (workspaceId) await (await import('./client/db/clearing')).deleteAllForBid(workspaceId)
  } catch (error) {
    console.error('Clearing the cached medical records failed:', error)
  }
}
