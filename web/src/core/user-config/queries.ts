import { queryOptions, useQuery } from '@tanstack/react-query'
import { readTemplateLibrary, readUserConfig } from './reads'

/** Read once for the life of the page, unless it is invalidated. Offline, a read fails at once instead of being paused. */
export const readOnce = {
  staleTime: Infinity,
  gcTime: Infinity,
  retry: false,
  refetchOnWindowFocus: false,
  refetchOnReconnect: false,
  networkMode: 'always',
} as const

/** Invalidate this key after writing the configuration, so that it is refetched. */
export const scribeConfigQueryKey = () => ['get-nalvoscribe-config'] as const

const scribeConfigQuery = queryOptions({
  ...readOnce,
  queryKey: scribeConfigQueryKey(),
  queryFn: async ({ client }) => {
    const config = await readUserConfig()
    // Throwing keeps the cached configuration.
    if (!config && client.getQueryData(scribeConfigQueryKey()))
      throw new Error("The user's configuration could not be read again")
    return config
  },
})

export const templateLibraryQuery = queryOptions({
  ...readOnce,
  queryKey: ['get-config-my-templates'],
  queryFn: readTemplateLibrary,
})

/** The user's configuration; null when it can't be loaded. */
export function useScribeConfig({ enabled = true }: { enabled?: boolean } = {}) {
  const query = useQuery({ ...scribeConfigQuery, enabled })
  const { data = null, dataUpdatedAt, isLoading, error, refetch } = query
  return { data, dataUpdatedAt, isLoading, error, refetch }
}
