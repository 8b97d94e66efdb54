import { useQuery } from '@tanstack/react-query'
import { useCallback, useEffect } from 'react'
import { useAppStore } from '@/core/store'
import { readOnce, templateLibraryQuery, useScribeConfig } from './queries'
import { isTemplateLibraryKnown, latestUserConfig } from './reads'
import { userConfigSource } from './sources'
import { mirrorUserConfig } from './store-mirror'

/** While mounted, keeps the user's configuration and template library loaded and the store in sync with them. */
export function useAppConfigFetch() {
  const appConfig = useAppStore((state) => state.appConfig)
  const { data, isLoading: configLoading, refetch } = useScribeConfig()
  const { isLoading: libraryLoading } = useQuery(templateLibraryQuery)
  useQuery({ ...readOnce, ...userConfigSource('allTemplatesQuery') })

  const fetchSettings = useCallback(() => {
    if (!configLoading && !libraryLoading)
      mirrorUserConfig(latestUserConfig() ?? data, isTemplateLibraryKnown())
  }, [data, configLoading, libraryLoading])

  useEffect(fetchSettings, [fetchSettings])
  useEffect(() => userConfigSource('onPrintConfigUpdated')(() => void refetch()), [refetch])

  return { appConfig, fetchSettings }
}
