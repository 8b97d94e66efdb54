import { RECORDS_CLIENT_CONFIG } from '@/core/app-constants'
import { currentAccessToken } from '@/core/hosts'
import { getHost } from '@/core/platform'
import { refreshUserToken } from '@/core/request'
import { MedicalRecordsClient } from './client'

/** A client's `onUnauthorized`. It shares one refresh with every other request of the page. */
export async function renewRecordsToken(): Promise<string | undefined> {
  return getHost() === 'desktop' && (await refreshUserToken()) ? currentAccessToken() : undefined
}

/** A new client for the signed-in doctor. */
export function createRecordsClient(): MedicalRecordsClient {
  const client = new MedicalRecordsClient({ ...RECORDS_CLIENT_CONFIG, onUnauthorized: renewRecordsToken })
  client.setAuthToken(currentAccessToken())
  return client
}
