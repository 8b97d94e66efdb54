/*
 * Sends requests to the native helper and turns its loosely typed answers into values the host can
 * rely on. Each request passes a connection check and has a time limit, and failures carry a code
 * that toHostFailure can hand to a page. Status requests hide failures behind an idle state, while
 * noise suppression requests let them through to the caller.
 */
import { errorText } from '../../../common/error-text.ts'
import type { HostChannels } from '../../bridge/channels.ts'
import type { HostFailure, NativeSessionState, NoiseSuppression } from '../../bridge/contract.ts'
import type { HelperLink, WriteLog } from '../../contracts.ts'
import { asRecord } from '../../preferences/lenient.ts'

/**
 * Accepts "sc-" and exactly 28 lower-case hexadecimal digits. Dots and slashes cannot match, so an
 * accepted id cannot lead out of a folder when it becomes part of a path.
 */
export const isLocalSessionId = (id: unknown): id is string =>
  typeof id === 'string' && /^sc-[0-9a-f]{28}$/.test(id)
/**
 * An empty string counts as missing and gives null, just like a value of another type.
 */
export const textOrNull = (value: unknown) => (typeof value === 'string' && value) || null
/**
 * Text such as "12" becomes 12, and anything that is not a number becomes 0. Negative numbers pass
 * unchanged.
 */
export const numberOrZero = (value: unknown) => Number(value) || 0

/**
 * Accepts any thrown value, even null. A code that is missing, empty or not text becomes UNKNOWN.
 */
export function toHostFailure(error: unknown): HostFailure {
  return {
    ok: false,
    code: textOrNull((error as { code?: unknown } | null)?.code) ?? 'UNKNOWN',
    message: errorText(error),
  }
}

/**
 * Fails at once when there is no connection, so the caller need not wait for the time limit.
 */
function requireHelperBridge(bridge: HelperLink): HelperLink {
  if (bridge.isConnected()) return bridge
  throw Object.assign(new Error('Native helper is not connected'), { code: 'HELPER_DISCONNECTED' })
}

/**
 * Being async, this turns the exception of the connection check into a rejection, which the
 * `catch` of the status request depends on.
 */
export async function askHelper(bridge: HelperLink, name: string, payload: unknown, timeoutMs: number) {
  return asRecord(await requireHelperBridge(bridge).request(name, payload, { timeoutMs }))
}

/** An unreachable helper counts as idle. */
export async function askHelperSessionStatus(bridge: HelperLink): Promise<Omit<NativeSessionState, 'sync'>> {
  // A missing connection, a helper error and a silence of 2.5 seconds all end in the same result:
  // idle, no session id and zero counts.
  const { localSessionId, state, chunkCount, durationMs } = await askHelper(
    bridge,
    'session.status',
    {},
    2500,
  ).catch(() => asRecord(null))
  return {
    localSessionId: textOrNull(localSessionId),
    state: state === 'recording' || state === 'paused' ? state : 'idle',
    chunkCount: numberOrZero(chunkCount),
    durationMs: numberOrZero(durationMs),
  }
}

const isLevel = (level: unknown): level is NoiseSuppression =>
  level === 'none' || level === 'medium' || level === 'high'

export function registerNoiseSuppression(
  channels: HostChannels,
  getBridge: () => HelperLink,
  writeOverlayLog: WriteLog,
): void {
  async function requestNoiseSuppression(request: string, payload?: object): Promise<NoiseSuppression> {
    const { level } = await askHelper(getBridge(), request, payload, 5000)
    // The answer is checked as well as the input, and the level returned is the one the helper
    // reports, which need not be the one asked for.
    if (!isLevel(level))
      throw new Error(`Native helper returned an invalid noise suppression level: ${String(level)}`)
    writeOverlayLog('main<->native noise suppression', { request, level })
    return level
  }

  channels.handle('desktop:noise-suppression:get', () =>
    requestNoiseSuppression('recording.noiseSuppression.get'),
  )
  channels.handle('desktop:noise-suppression:update', async (_page, level: unknown) => {
    // The page's value is untyped at run time, so a wrong level such as "low" is rejected before
    // the helper hears of it.
    if (!isLevel(level)) throw new Error(`Invalid noise suppression level: ${String(level)}`)
    return requestNoiseSuppression('recording.noiseSuppression.update', { level })
  })
}
