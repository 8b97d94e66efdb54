/*
 * Fetches the list of clinic systems, turns the service's loose data into typed entries and keeps
 * them in the query cache. A failed status or a missing list becomes an error that the page can
 * show with a retry. Toggling rewrites the cached list, which rerenders the page through the same
 * query.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { ReactElement } from 'react'
import { fieldText, namedEntriesOf, recordOf, textsOf, type OutsideRecord } from '@common/outside-data.ts'
import { getApiHost } from '@/core/hosts'
import { apiResult, withAuthRetry } from '@/core/request'
import { readOnce } from '@/core/user-config'

export interface Integration {
  id: string
  name: string
  description: string
  /** An image URL, or an icon element. */
  icon: string | ReactElement
  integration_status: 'available' | 'coming_soon'
  link_status: 'enabled' | 'disabled' | 'contact_support'
  tags?: string[]
  actionType?: 'whatsapp_setup'
}

interface IntegrationsResponse {
  /** When present, overrides the HTTP status. */
  status_code?: number
  data?: { integrations?: unknown }
}

/**
 * The cleaned fields come after the spread so that they replace the raw ones. The cast leaves both
 * statuses unchecked, so readers must cope with unknown values.
 */
const toIntegration = (entry: { id: string; name: string } & OutsideRecord) =>
  ({
    ...entry,
    description: fieldText(entry['description']),
    icon: fieldText(entry['icon']),
    tags: textsOf(entry['tags']),
  }) as Integration

async function fetchIntegrations() {
  const result = await apiResult<IntegrationsResponse | undefined>(
    `${getApiHost()}/voice/api/v1/integrations`,
  )
  const body = result.ok ? result.data : undefined
  // HTTP 200 with a body status of 500 yields 500, while a body without a status keeps 200. A
  // failed request has no body, and only its status remains.
  return { ...body, status_code: body?.status_code ?? result.status_code }
}

const queryKey = ['integrations']

/** The available clinic systems, fetched once each time the page opens. */
export function useEmrIntegrations() {
  const queries = useQueryClient()
  const {
    data = [],
    isLoading,
    error,
    refetch,
  } = useQuery({
    ...readOnce,
    gcTime: 0,
    queryKey,
    queryFn: async () => {
      const response = await withAuthRetry(fetchIntegrations, 'get integrations')
      const integrations = namedEntriesOf(recordOf(response.data)['integrations'])
      // A missing list counts as a failure, but an empty one is a valid answer and shows no cards.
      if (response.status_code >= 400 || !integrations) throw new Error('Failed to fetch integrations')
      return integrations.map(toIntegration)
    },
  })

  /** Changes only this page's list: the service has no call for it. */
  function toggleIntegration(id: string): void {
    const toggled = data.map((entry): Integration =>
      entry.id === id
        ? { ...entry, link_status: entry.link_status === 'enabled' ? 'disabled' : 'enabled' }
        : entry,
    )
    // `gcTime: 0` drops this entry once the page closes, and the toggles with it.
    queries.setQueryData(queryKey, toggled)
  }

  return { integrations: data, isLoading, error, refetch, toggleIntegration }
}
