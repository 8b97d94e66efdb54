import { withAuthRetry } from '@/core/request'
import { useAppStore } from '@/core/store'
import { toUserConfig, type UserConfig } from '@/core/user-config'
import { getSDK } from './sdk-provider'

/** Fetches the user's configuration and stores the doctor's identity. Null if it can't be read. */
export async function fetchUserConfig(): Promise<UserConfig | null> {
  const response = await withAuthRetry(() => getSDK().sessions.getConfig(), 'get nalvoscribe config')
  if (!response.ok) return null
  const config = toUserConfig(response.data)
  if (config?.user_details) useAppStore.getState().setLoggedInUserDetails(config.user_details)
  return config
}
