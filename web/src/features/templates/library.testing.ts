import { connectStandIns } from '@/core/stand-ins.testing'
import { provideUserConfigSources } from '@/core/user-config'
import { fetchUserConfig } from '@/features/recording/engine'
import { allTemplatesQuery, loadMyTemplates } from '.'

/** Stand-in services, with the user's configuration wired as the application wires it. */
export function connectUserConfig(token?: string) {
  provideUserConfigSources({
    readUserConfig: fetchUserConfig,
    loadMyTemplates,
    allTemplatesQuery,
    onPrintConfigUpdated: () => () => {},
  })
  return connectStandIns(token)
}
