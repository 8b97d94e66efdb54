import { singleFlight } from '@common/single-flight.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { ZozivoZOV, type AudioStore, type CallbackPayloads } from '../sdk'
import { ScribeCallbackRegistry } from './callback-registry'
import type { CompatibilityTestResult } from './compatibility-test'
import { ScribeDocumentsApi } from './documents-api'
import { ForwardedCalls } from './forwarded-calls'
import { scribeHosts, type ScribeHosts } from './hosts'
import { ScribeOutputApi } from './output-api'
import { ScribeRecordingFacade } from './recording-facade'
import { ScribeSessionsApi } from './sessions-api'
import { ScribeTracker } from './tracker'
import { ScribeHttpTransport } from './transport/http-transport'
import { ScribeIpcTransport, type MessageBridge } from './transport/ipc-transport'
import type { ScribeTransport } from './transport/transport'
import type { PatientStartRequest, WidgetConfig, WidgetManager } from './widget'

export interface ScribeClientConfig {
  /** "PROD" selects the production hosts, anything else the development hosts. */
  env?: string | undefined
  access_token?: string | undefined
  clientId?: string | undefined
  flavour?: string | undefined
  /** "ipc" sends all requests over the bridge. */
  mode?: 'http' | 'ipc' | undefined
  ipcBridge?: MessageBridge | undefined
  enableTracking?: boolean | undefined
  quorvelConfig: {
    /** Base URL of the session protocol. */
    baseUrl: string
    useWorker?: boolean | 'auto' | undefined
    debug?: boolean | undefined
  }
  /** The encoding worker's loaded script. */
  sharedWorkerUrl?: string | undefined
  /** Keeps the recorded files on this computer until they are uploaded. */
  audioStore?: AudioStore | undefined
  widget?: WidgetConfig | undefined
}

/** The recording SDK's events, and the request for a fresh token. */
type ClientCallbacks = {
  [Name in Exclude<keyof CallbackPayloads, 'onTokenRequired'>]: (event: CallbackPayloads[Name]) => void
} & { onTokenRequired: () => string | undefined | Promise<string | undefined> }

const tokenWaitMs = 10_000

let instance: ScribeClient | null = null

/** The singleton client for the voice API and the recording SDK. Get it with `getInstance`. */
export class ScribeClient extends ForwardedCalls {
  readonly config: ScribeClientConfig
  readonly hosts: ScribeHosts
  readonly callbackRegistry = new ScribeCallbackRegistry()
  readonly tracker: ScribeTracker
  readonly transport: ScribeTransport
  /** The recording SDK. */
  readonly quorvelClient: ZozivoZOV
  readonly documents: ScribeDocumentsApi
  readonly sessions: ScribeSessionsApi
  readonly output: ScribeOutputApi
  readonly recording: ScribeRecordingFacade
  /** Null unless the widget is enabled, and until its code has loaded. */
  widgetManager: WidgetManager | null = null
  private widgetLoad: Promise<void> | null = null

  /** Returns the singleton. A different environment or client id replaces it; a new token only updates it. */
  static getInstance(config: ScribeClientConfig): ScribeClient {
    if (instance) {
      const changes = changesOf(instance.config, config)
      if (!changes) {
        if (config.access_token) instance.updateAuthTokens({ access_token: config.access_token })
        return instance
      }
      console.warn(`[NalvoScribe] Configuration changed ${changes}. Resetting instance.`)
      instance
        .resetInstance()
        .catch((error: unknown) => console.error('[NalvoScribe] Error during instance reset:', error))
    }
    instance = new ScribeClient(config)
    return instance
  }

  private constructor(config: ScribeClientConfig) {
    super()
    this.config = { ...config }
    this.hosts = scribeHosts(config.env)
    this.tracker = new ScribeTracker(config.enableTracking ?? false)
    this.transport = this.createTransport()
    this.quorvelClient = this.createRecordingClient()
    this.documents = new ScribeDocumentsApi(this.transport, this.hosts, this.quorvelClient)
    this.sessions = new ScribeSessionsApi(this.transport, this.hosts, this.quorvelClient)
    this.output = new ScribeOutputApi(this.transport, this.hosts)
    this.recording = new ScribeRecordingFacade(this.quorvelClient, this.transport, this.hosts, this.tracker)
    if (config.widget?.enabled) {
      this.widgetLoad = this.loadWidget(config.widget)
      this.widgetLoad.catch((error: unknown) =>
        console.error('[NalvoScribe] The widget failed to load:', error),
      )
    }
    this.quorvelClient.registerCallback('onTokenRequired', ({ resolve }) => void this.provideToken(resolve))
  }

  updateAuthTokens({ access_token }: { access_token: string }): void {
    this.config.access_token = access_token
    this.transport.setAuthToken(access_token)
    this.quorvelClient.setAccessToken(access_token)
  }

  /** "onTokenRequired" handlers return a fresh token; all others receive the recording SDK's events. */
  registerCallback<Name extends keyof ClientCallbacks>(name: Name, handler: ClientCallbacks[Name]): void {
    this.callbackRegistry.register(name, handler)
    if (name !== 'onTokenRequired') this.quorvelClient.registerCallback(name, handler as () => void)
  }

  removeCallback<Name extends keyof ClientCallbacks>(name: Name, handler: ClientCallbacks[Name]): void {
    this.callbackRegistry.remove(name, handler)
    if (name !== 'onTokenRequired') this.quorvelClient.removeCallback(name, handler as () => void)
  }

  /** Asks the page for a fresh token. The client's and the recording SDK's requests share one refresh. */
  readonly handleUnauthorized = singleFlight(async (): Promise<string | undefined> => {
    const token = await withTimeLimit(tokenWaitMs, () => this.callbackRegistry.dispatch('onTokenRequired'), {
      message: '[NalvoScribe] Token refresh timed out after 10s.',
    })
    if (typeof token !== 'string' || !token) return undefined
    this.updateAuthTokens({ access_token: token })
    return token
  })

  async runSystemCompatibilityTest(onResult: (result: CompatibilityTestResult) => void) {
    // Not needed for the first screen
    const { SystemCompatibilityTest } = await import('./compatibility-test')
    return new SystemCompatibilityTest(this.transport, this.hosts).runCompatibilityTest(onResult)
  }

  /** Starts the widget's recording for a patient. */
  async startForPatient(request: PatientStartRequest): Promise<void> {
    await this.widgetLoad
    if (!this.widgetManager)
      throw new Error('[NalvoScribe] Widget is not enabled. Set widget.enabled: true in config.')
    await this.widgetManager.startForPatient(request)
  }

  private async loadWidget(config: WidgetConfig): Promise<void> {
    const widget = await import('./widget')
    // Null if the client was reset while the widget loaded.
    if (this.widgetLoad) this.widgetManager = new widget.WidgetManager(this, config)
  }

  async resetInstance(): Promise<void> {
    this.widgetLoad = null
    this.widgetManager?.destroy()
    this.widgetManager = null
    await this.recording.reset()
    this.callbackRegistry.removeAll()
    // Another client may have taken its place while the recording stopped.
    if (instance === this) instance = null
  }

  private createTransport(): ScribeTransport {
    const { access_token, clientId, flavour, mode, ipcBridge } = this.config
    const onUnauthorized = () => this.handleUnauthorized()
    const options = { access_token, clientId, flavour, onUnauthorized }
    return mode === 'ipc' && ipcBridge
      ? new ScribeIpcTransport({ ...options, bridge: ipcBridge })
      : new ScribeHttpTransport(options)
  }

  private createRecordingClient(): ZozivoZOV {
    const { access_token, flavour, mode, ipcBridge, quorvelConfig, sharedWorkerUrl, audioStore } = this.config
    if (!quorvelConfig?.baseUrl) throw new Error('[NalvoScribe] quorvelConfig.baseUrl is required.')
    const client = new ZozivoZOV({
      baseUrl: quorvelConfig.baseUrl,
      accessToken: access_token,
      mode: mode === 'ipc' ? 'ipc' : 'direct',
      ipcTransport: ipcBridge,
      useWorker: quorvelConfig.useWorker ?? 'auto',
      workerScriptUrl: sharedWorkerUrl,
      debug: quorvelConfig.debug ?? false,
      autoDiscovery: true,
      flavour,
      audioStore,
    })
    void client.init().then((result) => {
      if (!result.success) console.error('[NalvoScribe] Quorvel SDK init failed:', result.error)
    })
    return client
  }

  private async provideToken(resolve: (token: string) => void): Promise<void> {
    try {
      const token = await this.handleUnauthorized()
      if (!token) console.warn('[NalvoScribe] Token refresh returned empty token.')
      resolve(token ?? '')
    } catch (error) {
      console.error('[NalvoScribe] Token refresh failed:', error)
      resolve('')
    }
  }
}

/** Describes the configuration changes that require a new client; empty when there are none. */
function changesOf(current: ScribeClientConfig, wanted: ScribeClientConfig): string {
  return (['env', 'clientId'] as const)
    .filter((key) => wanted[key] && wanted[key] !== current[key])
    .map((key) => `(${key}: ${current[key]} → ${wanted[key]})`)
    .join(' ')
}
