import { useQuery } from '@tanstack/react-query'
import { useAppStore } from '@/core/store'
import { ensureServerListsKnown, readOnce } from '@/core/user-config'

/** The ids in the library. A library that could not be read is requested again, and never shown as empty. */
export function useLibraryStatus() {
  const library = useAppStore((state) => state.userSelectedTemplatesList)
  const known = useQuery({
    ...readOnce,
    gcTime: 0,
    queryKey: ['template-library-known'],
    queryFn: ensureServerListsKnown,
  })
  return {
    ids: new Set(library.map(({ id }) => id)),
    loading: known.isLoading && !library.length,
    failed: known.data === false && !library.length,
    retry: known.refetch,
  }
}
