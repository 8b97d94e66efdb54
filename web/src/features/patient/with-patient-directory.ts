import { PATIENT_DIRECTORY_CONFIG } from '@/core/app-constants'
import { currentAccessToken } from '@/core/access-token'
import { handleAuthDead, handleForbidden, refreshUserToken } from '@/core/request'
import type { PatientDirectorySDK } from './directory/sdk'

/**
 * Runs a call against the patient directory as the signed-in doctor. A 401 refreshes the token and retries
 * once. A failed refresh signs the doctor out, though never during a recording. The label identifies the call in the
 * console.
 */
export async function withPatientDirectory<T>(
  workspaceId: string,
  call: (directory: PatientDirectorySDK) => Promise<T>,
  label: string,
): Promise<T> {
  const { getPatientDirectory } = await import('./directory/sdk')
  const directory = getPatientDirectory({ ...PATIENT_DIRECTORY_CONFIG, workspaceId })
  const attempt = () => {
    // Any other request may have refreshed the token since the last call.
    const token = currentAccessToken()
    if (token && token !== directory.getConfig().accessToken) directory.updateAccessToken(token)
    return call(directory)
  }

  try {
    return await attempt()
  } catch (error) {
    const status = statusOf(error)
    if (status === 401) {
      if (await refreshUserToken()) return attempt()
      console.error('Token refresh failed.', label)
      handleAuthDead()
    }
    if (status === 403) void handleForbidden()
    throw error
  }
}

function statusOf(error: unknown): unknown {
  const { statusCode, status_code, code } = (error ?? {}) as Record<string, unknown>
  return statusCode ?? status_code ?? code
}
