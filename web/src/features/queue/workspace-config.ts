import { recordOf, type OutsideRecord } from '@common/outside-data.ts'
import { useQuery } from '@tanstack/react-query'
import { getHubHost } from '@/core/hosts'
import { apiResult } from '@/core/request'
import { useAppStore } from '@/core/store'
import { useWhenOnline } from './use-when-online'

/** The service may send the id as a number; the database compares it as a string. */
export const useWorkspaceId = () =>
  useAppStore((state) => String((state.loggedInUserDetails?.['b-id'] as string | number | undefined) ?? ''))

/** Reads part of the workspace's configuration, once for the page. A failure is not cached. */
export function useWorkspaceConfig<Config>(
  path: string,
  keys: string,
  /** Throws when the body lacks what it must hold. */
  map: (body: OutsideRecord) => Config,
) {
  const workspaceId = useWorkspaceId()
  const { data, dataUpdatedAt, isLoading, isError, refetch } = useQuery({
    queryKey: ['workspace-config', workspaceId, keys],
    async queryFn() {
      const result = await apiResult<unknown>(`${getHubHost()}${path}?config_keys=${keys}&format=json`)
      if (!result.ok) throw new Error(result.error)
      return map(recordOf(result.data))
    },
    enabled: workspaceId !== '',
    staleTime: Infinity,
    gcTime: Infinity,
    retry: 1,
    // Offline, a paused query would look like an empty configuration.
    networkMode: 'always',
  })
  const reload = async () => {
    if (workspaceId) await refetch({ cancelRefetch: false })
  }
  useWhenOnline(() => void (data || reload()))
  return { data, loadedAt: dataUpdatedAt, loading: isLoading, failed: isError && !data && !isLoading, reload }
}
