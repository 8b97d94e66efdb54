/*
 * Parses the workspace's queues, picks the ones to show by default and serves them through a hook
 * that reloads them only when asked. The parser runs within the shared workspace loader. A
 * module-level flag, shared by all users of the hook, lets other code force the next reload.
 */
import { fieldText, namedEntriesOf, recordsOf, textsOf, type OutsideRecord } from '@common/outside-data.ts'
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

export function toQueueDefinitions(body: OutsideRecord): QueueDefinition[] {
  const queues = namedEntriesOf(body['queues'])
  if (!queues) throw new Error('The configuration has no queues')
  // Statuses of all filters are merged without duplicates: ["BK"] and ["BK", "CK"] give ["BK",
  // "CK"]. The flags must be the boolean true; the text "true" counts as false.
  return queues.map(({ id, name, filters, sort_orders, scribe_enable }) => ({
    id,
    name,
    statuses: [...new Set(recordsOf(filters).flatMap(({ status }) => textsOf(status)))],
    sortOrders: recordsOf(sort_orders).map(({ sort_field, ascending_order }) => ({
      sort_field: fieldText(sort_field),
      ascending_order: ascending_order === true,
    })),
    scribeEnable: scribe_enable === true,
  }))
}

const PREFERRED_QUEUES = ['checkin', 'booked', 'followup', 'others', 'completed']

/**
 * All enabled queues win together. Otherwise one is chosen: the first of `PREFERRED_QUEUES` that
 * exists, or else the first configured. Without queues the result is empty.
 */
export function defaultQueueIds(queues: readonly QueueDefinition[]): string[] {
  const enabled = queues.filter(({ scribeEnable }) => scribeEnable).map(({ id }) => id)
  if (enabled.length > 0) return enabled
  const ids = queues.map(({ id }) => id)
  const chosen = PREFERRED_QUEUES.find((id) => ids.includes(id)) ?? ids[0]
  return chosen === undefined ? [] : [chosen]
}

const FRESH_MS = 300_000
/**
 * One constant, so that `queues` keeps its identity until data arrives.
 */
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
    // Cleared before the reload, so that an invalidation during it still counts for the next call.
    isInvalidated = false
    await reload()
  }
  return { queues: data ?? NO_QUEUES, loading, failed, refetchQueueConfig }
}
