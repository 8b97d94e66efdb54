import { useQuery } from '@tanstack/react-query'
import { useCallback, useEffect } from 'react'
import { useAppStore } from '@/core/store'
import { onPageReturn } from '../page-return'
import { readOnce, templateLibraryQuery, useScribeConfig } from './queries'
import { isTemplateLibraryKnown, latestUserConfig } from './reads'
import { userConfigSource } from './sources'
import { mirrorUserConfig } from './store-mirror'

/**
 * While mounted, keeps the user's configuration and template library loaded and the store in sync with them. Both are
 * read again when the doctor returns to the window, perhaps from another one that changed them.
 */
export function useAppConfigFetch() {
  const appConfig = useAppStore((state) => state.appConfig)
  const region = useAppStore((state) => state.userRegion?.countryCode)
  const config = useScribeConfig()
  const library = useQuery(templateLibraryQuery)
  useQuery({ ...readOnce, ...userConfigSource('allTemplatesQuery') })

  const { data, refetch: refetchConfig } = config
  const { refetch: refetchLibrary } = library
  const isLoading = config.isLoading || library.isLoading
  const fetchSettings = useCallback(() => {
    if (!isLoading) mirrorUserConfig(latestUserConfig() ?? data, isTemplateLibraryKnown())
  }, [data, isLoading])

  // The store may have changed since the same data was last read
  useEffect(fetchSettings, [fetchSettings, config.dataUpdatedAt, library.dataUpdatedAt, region])
  useEffect(() => userConfigSource('onPrintConfigUpdated')(() => void refetchConfig()), [refetchConfig])
  useEffect(
    () => onPageReturn(() => void Promise.all([refetchConfig(), refetchLibrary()])),
    [refetchConfig, refetchLibrary],
  )

  return { appConfig, fetchSettings }
}
