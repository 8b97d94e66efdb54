import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { getApiHost } from '../hosts'
import { onPageReturn } from '../page-return'
import {
  apiFetch,
  handleAuthDead,
  isRecordingLive,
  logout,
  refreshUserToken,
  withAuthRetry,
} from '../request'
import { identifyTelemetryUser } from '../telemetry'
import { readOnce } from '../user-config'
import { isUserOfThisPage } from './user-check'

interface WhoAmIReply {
  status_code: number
  /** The signed-in user. */
  uuid?: string
  primary_oid?: string
  workspace_id?: string
  error?: string
}

export async function fetchWhoAmI(): Promise<WhoAmIReply> {
  try {
    const response = await apiFetch(`${getApiHost()}/connect-auth/v1/account/whoami`, {
      headers: { 'Content-Type': 'application/json' },
    })
    // An error response counts by its status, even if its body is not JSON.
    const fields = await response.json().catch((error: unknown) => {
      if (response.ok) throw error
      return {}
    })
    return { status_code: response.status, ...(fields as object) }
  } catch (error) {
    return { status_code: 500, error: (error instanceof Error && error.message) || 'WhoAmI failed' }
  }
}

interface SignedInUser {
  uuid: string | undefined
  /** False when the page restarts because another user has signed in. */
  isSame: boolean
}

const NO_ACCESS = 'Your account has no access to NalvoScribe. Please log in with another one.'

async function askWhoAmI(): Promise<SignedInUser> {
  const reply = await withAuthRetry(fetchWhoAmI, 'who-am-i-query')
  // If the login can be renewed, it is the account that is refused
  if (reply.status_code === 403 && (await refreshUserToken())) handleAuthDead(NO_ACCESS)
  if (reply.status_code !== 200) throw new Error(reply.error ?? `WhoAmI answered ${reply.status_code}`)
  const { uuid, primary_oid, workspace_id } = reply
  if (!uuid) {
    // A sign-out would cut the recording off. The next response decides.
    if (isRecordingLive()) throw new Error('WhoAmI named no user')
    void logout()
    return { uuid, isSame: false }
  }
  identifyTelemetryUser({
    UUID: uuid,
    ...(primary_oid && { OID: primary_oid }),
    ...(workspace_id && { BID: workspace_id }),
  })
  return { uuid, isSame: await isUserOfThisPage(uuid, workspace_id) }
}

/** Fetches the signed-in user on start-up, and whenever the doctor returns to the page. */
export function useWhoAmI(enabled: boolean) {
  const { data, isFetched, refetch } = useQuery({
    ...readOnce,
    queryKey: ['get-who-am-i'],
    queryFn: askWhoAmI,
    enabled,
  })

  useEffect(() => {
    if (!enabled) return undefined
    return onPageReturn(() => void refetch({ cancelRefetch: false }))
  }, [enabled, refetch])

  return {
    /** True only until the first response or error, so that a retry doesn't replace the screen with the loader. */
    loading: !isFetched,
    /** No attempt has succeeded yet. */
    failed: isFetched && !data,
    uuid: data?.uuid,
    checked: data?.isSame === true,
    refetch,
  }
}
