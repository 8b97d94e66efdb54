import { useQuery, type QueryClient } from '@tanstack/react-query'
import { readOnce } from '@/core/user-config'
import type { TemplateListEntry } from '@/features/recording/engine'
import { loadAllTemplates } from './template-config'

export const allTemplatesQueryKey = () => ['all-templates'] as const

export const allTemplatesQuery = {
  queryKey: allTemplatesQueryKey(),
  queryFn: async (): Promise<TemplateListEntry[]> => {
    const result = await loadAllTemplates()
    // A failed query is retried on the next mount; an empty list would be cached permanently.
    if (!result.ok) throw new Error(result.message)
    return result.data
  },
}

/**
 * Call after a template was created, changed or deleted. `change` shows it at once: until the list has been read again, a
 * card would open the earlier text.
 */
export function refreshTemplates(
  queries: QueryClient,
  change: (list: TemplateListEntry[]) => TemplateListEntry[],
): Promise<void> {
  queries.setQueryData<TemplateListEntry[]>(allTemplatesQueryKey(), (list) => list && change(list))
  return queries.invalidateQueries({ queryKey: allTemplatesQueryKey() })
}

const NONE: TemplateListEntry[] = []

export function useAllTemplates() {
  const { data = NONE, isLoading, error, refetch } = useQuery({ ...readOnce, ...allTemplatesQuery })
  return { data, loading: isLoading, error: error ? 'Failed to fetch templates' : null, refetch }
}
