import { useQuery } from '@tanstack/react-query'
import { readOnce } from '@/core/user-config'
import type { TemplateListEntry } from '@/features/recording/engine'
import { loadAllTemplates } from './template-config'

/** Invalidate it after a template was created, changed or deleted. */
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

const NONE: TemplateListEntry[] = []

export function useAllTemplates() {
  const { data = NONE, isLoading, error, refetch } = useQuery({ ...readOnce, ...allTemplatesQuery })
  return { data, loading: isLoading, error: error ? 'Failed to fetch templates' : null, refetch }
}
