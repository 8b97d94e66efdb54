import { errorText } from '@common/error-text.ts'
import { currentAccessToken } from '@/core/access-token'
import { getApiHost } from '@/core/hosts'
import { getFlavour, getHost } from '@/core/platform'
import { accessTokenRefreshed, configureTransport, type MessageBridge } from '@/core/request'
import { telemetry } from '@/core/telemetry'
import { getInstance, loadWorkerScript, type ScribeClient, type ScribeClientConfig } from '../client'
import { localAudioStore } from './interrupted/local-audio-store'
import { answerTokenRequest, handleRecordingError } from './sdk-callbacks'

interface SDKConfig {
  /** "PROD" selects the production hosts. */
  env: string
  flavour: string
  mode: 'http' | 'ipc'
  clientId?: string
  /** `baseUrl` is the session protocol's. */
  quorvelConfig: { baseUrl: string; useWorker: boolean }
  access_token?: string
  /** Carries the requests in mode "ipc". */
  bridge?: MessageBridge & NonNullable<ScribeClientConfig['ipcBridge']>
}

/** Under the desktop host audio is encoded in the page itself. */
export const DEFAULT_SDK_CONFIG: SDKConfig = {
  env: 'PROD',
  flavour: getFlavour(),
  mode: 'http',
  quorvelConfig: { baseUrl: `${getApiHost()}/voice/v1`, useWorker: getHost() === 'web' },
}

let config = DEFAULT_SDK_CONFIG
let client: ScribeClient | null = null
let sharedWorkerUrl: string | undefined

/** Called once, when the application's shell loads. The client is created in the background. */
export function configureSDK(next: SDKConfig = DEFAULT_SDK_CONFIG): void {
  client = null
  config = next
  const { mode, bridge } = next
  configureTransport(mode === 'ipc' && bridge ? { mode, bridge } : { mode: 'http' })
  prepareClient(next).catch((error: unknown) =>
    telemetry.error(error, { domain: 'recording', component: 'SDKProvider' }),
  )
}

async function prepareClient({ quorvelConfig }: SDKConfig): Promise<void> {
  sharedWorkerUrl = quorvelConfig.useWorker ? await loadWorker() : undefined
  getSDK()
}

/** Without its worker the client encodes in the page. */
async function loadWorker(): Promise<string | undefined> {
  try {
    return await loadWorkerScript()
  } catch (error) {
    const message = errorText(error)
    telemetry.log({ name: 'shared_worker_creation_failed', properties: { message } })
    return undefined
  }
}

/** The singleton client for the voice API and the recording SDK. */
export function getSDK(): ScribeClient {
  client ??= createClient()
  const token = currentAccessToken()
  // The host may have renewed the token since the client's last call.
  if (token && token !== client.config.access_token) client.updateAuthTokens({ access_token: token })
  return client
}

function createClient(): ScribeClient {
  const { bridge, ...rest } = config
  const created = getInstance({
    ...rest,
    ipcBridge: bridge,
    sharedWorkerUrl,
    audioStore: localAudioStore,
  })
  created.registerCallback('onTokenRequired', provideToken)
  created.registerCallback('onError', handleRecordingError)
  return created
}

const provideToken = async () => (await answerTokenRequest()) || config.access_token || ''

accessTokenRefreshed.add((access_token) => client?.updateAuthTokens({ access_token }))
