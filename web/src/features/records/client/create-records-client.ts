import { RECORDS_CLIENT_CONFIG } from '@/core/app-constants'
import { currentAccessToken } from '@/core/access-token'
import { getHost } from '@/core/platform'
import { refreshUserToken } from '@/core/request'
import { useAppStore } from '@/core/store'
import { MedicalRecordsClient } from './client'

/** A client's `onUnauthorized`. It shares one refresh with every other request of the page. */
export async function renewRecordsToken(): Promise<string | undefined> {
  return getHost() === 'desktop' && (await refreshUserToken()) ? currentAccessToken() : undefined
}

export const signedInBid = () => useAppStore.getState().loggedInUserDetails?.['b-id']?.toString()

/** A new client for the signed-in doctor. */
export function createRecordsClient(): MedicalRecordsClient {
  const client = new MedicalRecordsClient({
    ...RECORDS_CLIENT_CONFIG,
    onUnauthorized: renewRecordsToken,
    signedInBid,
  })
  client.setAuthToken(currentAccessToken())
  return client
}
