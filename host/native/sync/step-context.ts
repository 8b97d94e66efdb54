import { isWebPage } from '../../../common/is-web-page.ts'
import type { Reporting } from '../../contracts.ts'
import type { LocalStore } from '../store/local-store.ts'
import type { SessionSyncMeta } from '../store/schema.ts'
import { classifyTransportError, RetryableSyncError } from './errors.ts'
import type { RecordingOwners } from './recording-owners.ts'
import type { SyncFetch, SyncFetchOptions, SyncRequest, SyncResponse } from './sync-fetch.ts'

export interface SyncServices {
  apiHost: string
  store: LocalStore
  reporting: Reporting
  owners: RecordingOwners
  syncFetch: SyncFetch
}

/** The context of one step of a session's upload. */
export interface StepContext {
  id: string
  meta: SessionSyncMeta
  store: LocalStore
  reporting: Reporting
  /** Throws a `RetryableSyncError`, with the transport's own error as its cause, if there was no response. */
  send(
    label: string,
    url: string,
    request: SyncRequest,
    options?: Partial<SyncFetchOptions>,
  ): Promise<SyncResponse>
  /** Sends a JSON request to the voice service. `path` is appended to "/voice/v1/sessions". */
  call(label: string, method: SyncRequest['method'], path: string, body?: object): Promise<SyncResponse>
}

export function createStepContext(
  { apiHost, store, reporting, owners, syncFetch }: SyncServices,
  { meta, userOid, stopped }: { meta: SessionSyncMeta; userOid: string; stopped: AbortSignal },
): StepContext {
  function beforeSend(): void {
    if (owners.isAnotherSignedIn(userOid))
      throw new RetryableSyncError({
        code: 'auth_required',
        message: 'The recording was made under another account',
      })
  }

  const send: StepContext['send'] = async (label, url, request, options) => {
    const response = await syncFetch(url, request, {
      nalvoHost: apiHost,
      clientId: meta.client_id,
      beforeSend,
      ...options,
    }).catch((cause: unknown) => {
      const error = classifyTransportError(cause, label)
      throw error === cause ? error : Object.assign(error, { cause })
    })
    // The store is closed by now. The next launch repeats this step.
    stopped.throwIfAborted()
    // The login page of a Wi-Fi network, which has taken the service's place
    if (response.ok && isWebPage(response.text))
      throw new RetryableSyncError({ code: 'no_service', message: `${label}: a web page responded` })
    return response
  }

  return {
    id: meta.local_session_id,
    meta,
    store,
    reporting,
    send,
    call: (label, method, path, body) =>
      send(label, `${apiHost}/voice/v1/sessions${path}`, {
        method,
        headers: { Accept: 'application/json', ...(body && { 'Content-Type': 'application/json' }) },
        ...(body && { body: JSON.stringify(body) }),
      }),
  }
}

export const sessionPath = (backendId: string) => `/${encodeURIComponent(backendId)}`
