import { MedicalRecordsClient, signedInBid, type RecordsClientOptions, type RecordsEvent } from '../../client'
import { clientSlot } from './client-slot'

export interface RecordsKitConfig extends Partial<Omit<RecordsClientOptions, 'cache'>> {
  accessToken?: string
  /** The signed-in user. With neither this nor a patient, the client keeps no cache. */
  oid?: string
}

/** Creates the page's client. If one exists, only its token and log callback are updated. */
export function initRecordsClient(
  { accessToken, oid, onLog, ...options }: RecordsKitConfig,
  patientId?: string,
) {
  clientSlot.current ??= {
    client: new MedicalRecordsClient({
      signedInBid,
      ...options,
      defaultHeaders: { ...options.defaultHeaders },
      onLog: (event) => clientSlot.current?.onLog?.(event),
      cache: (patientId ?? oid) !== undefined,
    }),
    onLog,
    handedToken: undefined,
  }
  clientSlot.current.onLog = onLog
  if (accessToken) setRecordsClientToken(accessToken)
}

/** The same token is not passed twice: it would replace the one that the client has renewed meanwhile. */
export function setRecordsClientToken(token: string | undefined): void {
  const binding = clientSlot.current
  if (!binding || token === binding.handedToken) return
  binding.handedToken = token
  binding.client.setAuthToken(token)
}

/** For timers and queues, which may outlive a sign-out. */
export const currentRecordsClient = (): MedicalRecordsClient | undefined => clientSlot.current?.client

export function getRecordsClient(): MedicalRecordsClient {
  const client = currentRecordsClient()
  if (!client) throw new Error('SDK not initialised — wrap your tree in <SdkProvider>')
  return client
}

const FIRST_DELAY_MS = 30
const LONGEST_DELAY_MS = 5000
const QUIET_MS = 500

/**
 * Calls `reread` shortly after a change, and backs off while changes keep coming, as they do during a long
 * sync. The last change is always followed by a call, and none comes after a reset. Failures are ignored.
 */
export function onRecordsChanged(
  event: RecordsEvent,
  reread: (client: MedicalRecordsClient) => Promise<unknown>,
): () => void {
  const client = currentRecordsClient()
  if (!client) return () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  let delay = FIRST_DELAY_MS
  let lastChangeAt = -Infinity
  const run = () => {
    timer = undefined
    if (currentRecordsClient() === client) reread(client).catch(() => {})
  }
  const unsubscribe = client.subscribe(event, (kind) => {
    // No list shows thumbnails, and each re-read would hold up the storing of the next thousand.
    if (kind === 'thumbnail') return
    if (performance.now() - lastChangeAt > QUIET_MS) {
      clearTimeout(timer)
      delay = FIRST_DELAY_MS
      timer = setTimeout(run, delay)
    } else if (timer === undefined) {
      delay = Math.min(delay * 3, LONGEST_DELAY_MS)
      timer = setTimeout(run, delay)
    }
    lastChangeAt = performance.now()
  })
  return () => {
    unsubscribe()
    clearTimeout(timer)
  }
}
