// A session's lifecycle at the voice service: created or adopted, re-created if it is lost, and ended.
import { isRecord } from '../../../common/is-record.ts'
import { parseJson } from '../../../common/parse-json.ts'
import { randomSessionId } from '../../../common/session-id.ts'
import { asRecord } from '../../preferences/lenient.ts'
import type { SessionSyncMeta } from '../store/schema.ts'
import { isRetryableStatus, parseSyncError, RetryableSyncError, TerminalSyncError } from './errors.ts'
import { sessionPath, type StepContext } from './step-context.ts'
import { isAuthRefreshFailure, type SyncResponse } from './sync-fetch.ts'

type Fields = Record<string, unknown>

const bodyOf = (response: SyncResponse) => asRecord(parseJson(response.text))
/**
 * An empty string counts as no id, so that `??` and the checks below treat it like a missing one.
 */
const sessionIdOf = ({ session_id }: Fields) => (typeof session_id === 'string' && session_id) || null
/**
 * True only when `session_id` is the sole key. Such a payload names an existing session and holds
 * nothing to create one from.
 */
const isIdOnlyPayload = (payload: Fields) => Object.keys(payload).join() === 'session_id'
/** SQLite would store a bound number as "1.7e+09" or with ".0". */
const asText = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : null

/**
 * The URL may be a string or an object, so it is stored as JSON. A missing one becomes a real
 * null, not the text "null".
 */
const uploadColumns = (responseBody: Fields) => ({
  upload_url: responseBody['upload_url'] == null ? null : JSON.stringify(responseBody['upload_url']),
  storage_provider: asText(responseBody['storage_provider']),
  expires_at: asText(responseBody['expires_at']),
})

/**
 * Returns once a back-end id is in the store, and otherwise throws an error whose class says
 * whether to retry. `step.meta` keeps its old values, so later steps need to read the meta again.
 */
export async function createBackendSession(step: StepContext): Promise<void> {
  const payload = parseJson(step.meta.create_payload)
  if (!isRecord(payload))
    throw new TerminalSyncError({ code: 'invalid_payload', message: 'create payload is not JSON' })
  const requestedId = sessionIdOf(payload)
  // An id-only payload is only ever adopted. If the service doesn't have the session, a retry
  // can't help, so the error is terminal.
  if (requestedId && isIdOnlyPayload(payload)) {
    if (await adoptBackendSession(step, requestedId)) return
    throw new TerminalSyncError({
      code: 'session_unavailable',
      message: `existing session ${requestedId} unavailable`,
    })
  }

  const response = await step.call('create session', 'POST', '?version=v2', {
    upload_type: 'chunked',
    ...payload,
  })
  let backendId = requestedId
  if (response.ok) {
    const responseBody = bodyOf(response)
    // The id in the response wins over the requested one. Either is enough, and only the lack of
    // both is an error.
    backendId = sessionIdOf(responseBody) ?? requestedId
    if (!backendId)
      throw new TerminalSyncError({
        code: 'invalid_response',
        message: 'create session returned no session id',
      })
    storeBackendSession(step, backendId, responseBody, 'native_session_created_backend')
  } else {
    // Temporary statuses leave before the adoption attempt, which is for definite refusals. If a
    // retry with the same id gets a 409, for example, the GET can find the session and the sync
    // carries on with it.
    if (isRetryableStatus(response.status)) throw new RetryableSyncError(parseSyncError(response))
    // An earlier attempt may have created it, and lost the response
    if (!backendId || !(await adoptBackendSession(step, backendId)))
      throw new TerminalSyncError(parseSyncError(response))
  }
  // Best effort: the session is already stored, so the response isn't looked at and a failed call
  // is only logged.
  await step
    .call('mark started', 'PATCH', sessionPath(backendId), { user_status: 'recording_started' })
    .catch((error: unknown) => console.warn('[sessionSync] recording_started PATCH failed', error))
}

/**
 * Returns false only for a definite refusal. A temporary status throws instead, so that a short
 * outage isn't mistaken for a missing session, which callers turn into a terminal error.
 */
async function adoptBackendSession(step: StepContext, backendId: string): Promise<boolean> {
  const response = await step.call(
    'load existing session',
    'GET',
    `${sessionPath(backendId)}?presigned=true&version=v2`,
  )
  if (isRetryableStatus(response.status)) throw new RetryableSyncError(parseSyncError(response))
  if (response.ok) storeBackendSession(step, backendId, bodyOf(response), 'native_session_adopted_backend')
  return response.ok
}

function storeBackendSession(
  { id, store, reporting }: StepContext,
  backendId: string,
  responseBody: Fields,
  event: string,
): void {
  // Overwrites all upload columns, so a field that the response lacks becomes null.
  store.updateSyncMeta(id, {
    backend_session_id: backendId,
    ...uploadColumns(responseBody),
    created_at: asText(responseBody['created_at']),
  })
  store.setSessionSyncStatus(id, 'syncing')
  reporting.reportEvent(event, { local_session_id: id, backend_session_id: backendId })
}

/** Returns the sync meta with a fresh upload URL. */
export async function refreshUploadUrl(step: StepContext, backendId: string): Promise<SessionSyncMeta> {
  const response = await step.call('refresh upload url', 'GET', `${sessionPath(backendId)}?version=v2`)
  // `recreateBackendSession` always throws, so the lines below never see a 404 or 410. Any other
  // refusal is retried.
  if (response.status === 404 || response.status === 410) recreateBackendSession(step, backendId)
  if (!response.ok) throw new RetryableSyncError(parseSyncError(response))
  const fresh = uploadColumns(bodyOf(response))
  // The provider falls back to the known value if the response omits it. The URL and its expiry
  // have no such fallback.
  fresh.storage_provider ??= step.meta.storage_provider
  step.store.updateSyncMeta(step.id, fresh)
  return { ...step.meta, ...fresh }
}

/** Forgets the lost session, so that the retry creates one under a new id and uploads every chunk again. */
function recreateBackendSession({ id, meta, store }: StepContext, lostId: string): never {
  const payload = parseJson(meta.create_payload)
  if (!isRecord(payload) || isIdOnlyPayload(payload))
    throw new TerminalSyncError({
      code: 'session_expired',
      message: `backend session ${lostId} no longer exists`,
    })
  // The payload's id is the one that creation asks for, so keeping the old id would point the
  // retry at the lost session again.
  const session_id = randomSessionId()
  store.resetChunksForResync(id, {
    create_payload: JSON.stringify({ ...payload, session_id }),
    backend_session_id: null,
    upload_url: null,
    storage_provider: null,
    expires_at: null,
    created_at: null,
    ended_synced_at: null,
  })
  // Thrown although the reset went through: the current step still holds the lost id and must not
  // go on.
  throw new RetryableSyncError({ code: 'session_recreated', message: 'backend session expired; re-creating' })
}

/**
 * `record.endUnanswered` marks an earlier request that may have arrived, in which case the service rejects this one.
 */
export async function endBackendSession(
  step: StepContext,
  record: { endUnanswered: boolean },
): Promise<void> {
  // The flag is set on the caller's object, so it outlives the throw and a later attempt that gets
  // the same object can see it.
  const { id, meta, store, reporting } = step
  if (!meta.backend_session_id)
    throw new RetryableSyncError({ code: 'no_backend_session', message: 'end before create' })
  const { total, synced } = store.chunkCounts(id)
  const response = await step
    .call('end session', 'POST', `${sessionPath(meta.backend_session_id)}/end`, {
      audio_files_sent: total,
      audio_files_uploaded: synced,
    })
    .catch((error: Error) => {
      // A request that was never sent, or was rejected with 401, can't have ended the session
      if (error.cause && !isAuthRefreshFailure(error.cause)) record.endUnanswered = true
      throw error
    })
  const { ok, status } = response
  if (isRetryableStatus(status)) {
    // The service may have ended the session before it answered with, say, a 503.
    record.endUnanswered = true
    throw new RetryableSyncError(parseSyncError(response))
  }
  if (!ok) {
    // After such a 503, a 409 on the retry is taken to mean that the session has already ended,
    // and the end is recorded. Without the earlier request the same 409 is terminal. A 401, 403 or
    // 404 doesn't suggest an ended session, so these stay terminal either way.
    if (!record.endUnanswered || [401, 403, 404].includes(status))
      throw new TerminalSyncError(parseSyncError(response, 'session_end_failed'))
    reporting.reportEvent('native_session_end_assumed', {
      local_session_id: id,
      status,
      code: parseSyncError(response).code,
    })
  }
  store.updateSyncMeta(id, { ended_synced_at: Date.now() })
}
