import type { SortOrder } from './appointment'
import { useWorkspaceConfig } from './workspace-config'

export interface QueueDefinition {
  id: string
  name: string
  statuses: string[]
  sortOrders: SortOrder[]
  /** The clinic wants the scribe to show this queue by default. */
  scribeEnable: boolean
}

interface QueueEntry {
  id?: string | number | null
  name?: string
  filters?: { status?: string[] | null }[] | null
  sort_orders?: SortOrder[] | null
  scribe_enable?: unknown
}

export const toQueueDefinitions = ({ queues }: { queues?: QueueEntry[] | null }): QueueDefinition[] =>
  (queues ?? []).flatMap(({ id, name, filters, sort_orders, scribe_enable }) => {
    if (id === undefined || id === null || !name) return []
    return {
      id: String(id),
      name,
      statuses: [...new Set(filters?.flatMap(({ status }) => status ?? []))],
      sortOrders: sort_orders ?? [],
      scribeEnable: scribe_enable === true,
    }
  })

const PREFERRED_QUEUES = ['checkin', 'booked', 'followup', 'others', 'completed']

export function defaultQueueIds(queues: readonly QueueDefinition[]): string[] {
  const enabled = queues.filter(({ scribeEnable }) => scribeEnable).map(({ id }) => id)
  if (enabled.length > 0) return enabled
  const ids = queues.map(({ id }) => id)
  const chosen = PREFERRED_QUEUES.find((id) => ids.includes(id)) ?? ids[0]
  return chosen === undefined ? [] : [chosen]
}

const FRESH_MS = 300_000
const NO_QUEUES: QueueDefinition[] = []
let isInvalidated = false

/** The next `refetchQueueConfig` reloads, however fresh the queues are. */
export function invalidateQueueConfig(): void {
  isInvalidated = true
}

export function useQueueConfig() {
  const { data, loadedAt, loading, failed, reload } = useWorkspaceConfig(
    '/account/5/configuration/',
    'queues',
    toQueueDefinitions,
  )
  const refetchQueueConfig = async () => {
    if (!isInvalidated && Date.now() - loadedAt <= FRESH_MS) return
    isInvalidated = false
    await reload()
  }
  return { queues: data ?? NO_QUEUES, loading, failed, refetchQueueConfig }
}
