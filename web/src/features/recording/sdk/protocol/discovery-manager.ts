/*
 * Reads the service's discovery document and flattens it into a config with defaults filled in.
 * fetchDiscovery validates the response before resolve reads it, then stores the document, the
 * config and the time as one value. The getters answer from that value without a request, so a
 * fetch must have succeeded first. A failed fetch leaves the earlier value in place.
 */
import { messageOf } from '@common/error-text.ts'
import { DiscoveryError } from '../errors'
import type { WithStatus } from '../results'
import type { DiscoveryDocument, DiscoveryModel } from './records'
import type { ProtocolTransport } from './transport'
import type { RequestValidator } from './validator'

export interface DiscoveryConfig {
  baseUrl: string
  webhooksUrl: string | undefined
  supportedLanguages: string[]
  autoDetectLanguage: boolean
  supportedAudioFormats: string[]
  supportedUploadMethods: string[]
  /**
   * In lower case, without duplicates and never empty, because resolve supplies a default.
   */
  storageProviders: string[]
  maxChunkDurationSeconds: number
  /** By model id. */
  maxSessionDurationSeconds: Record<string, number>
  supportedAuthMethods: string[]
  availableModels: DiscoveryModel[]
  webhookDelivery: boolean
  clientSdkDelivery: boolean
}

/**
 * At an age of 3,599,999 ms the cached copy is still used; at 3,600,000 ms it is fetched again.
 */
const freshForMs = 3_600_000

/** Fetches the sessions' base URL and the service's capabilities, and caches them for an hour. */
export class DiscoveryManager {
  private readonly transport: ProtocolTransport
  private readonly validator: RequestValidator
  private readonly debug: boolean
  /**
   * Held in one field, so that the document and the config always come from the same response.
   */
  private known: { document: DiscoveryDocument; config: DiscoveryConfig; fetchedAt: number } | null = null

  constructor(transport: ProtocolTransport, validator: RequestValidator, debug = false) {
    this.transport = transport
    this.validator = validator
    this.debug = debug
  }

  /**
   * The cache is not tied to the URL. After a change of configuredBaseUrl, pass force or call
   * clearCache first, or the earlier service's config is returned for up to an hour.
   */
  async fetchDiscovery(configuredBaseUrl: string, force = false): Promise<WithStatus<DiscoveryConfig>> {
    if (!force && this.known && Date.now() - this.known.fetchedAt < freshForMs) {
      this.log('Using cached discovery document')
      // Has no httpStatus, since no request was made.
      return { data: this.known.config }
    }
    try {
      const url = `${configuredBaseUrl}/.well-known/quorvel`
      this.log('Fetching discovery from:', url)
      const response = await this.transport.request({ method: 'GET', url })
      // Must come before the cast, which checks nothing at run time.
      this.validator.validateDiscoveryResponse(response.data)
      const document = response.data as DiscoveryDocument
      const config = resolve(document)
      // Set only after resolve succeeds, so a document that can't be used never replaces a good
      // one.
      this.known = { document, config, fetchedAt: Date.now() }
      this.log('Discovery complete:', document.service?.name ?? document.protocol)
      return { data: config, httpStatus: response.status }
    } catch (error) {
      // Keeps the message and details of an error that is already of this type. Others are
      // wrapped, so callers handle a single type.
      if (error instanceof DiscoveryError) throw error
      throw new DiscoveryError(`Failed to fetch discovery document: ${messageOf(error)}`, {
        baseUrl: configuredBaseUrl,
      })
    }
  }

  /**
   * Ignores the age of the cached copy: after more than an hour it still returns the last config.
   */
  getResolvedConfig(): DiscoveryConfig {
    if (!this.known) throw new DiscoveryError('Discovery has not been fetched yet. Call init() first.')
    return this.known.config
  }

  getDiscoveryDocument(): DiscoveryDocument | null {
    return this.known?.document ?? null
  }

  clearCache(): void {
    this.known = null
  }

  private log(...line: unknown[]): void {
    // Only the first item is joined to the prefix; the rest stay separate, so the console can show
    // objects as such.
    if (this.debug) console.log(`[ZozivoZOV] ${String(line[0])}`, ...line.slice(1))
  }
}

function resolve(document: DiscoveryDocument): DiscoveryConfig {
  const { endpoints, capabilities, languages, authentication, models = [] } = document
  // The names ' AWS ', 'aws' and '' become 'aws', 'aws' and ''. The next step drops the empty one
  // and the duplicate, which leaves just 'aws'.
  const providers = (capabilities.storage_providers ?? []).map((name) => name.trim().toLowerCase())
  const storageProviders = [...new Set(providers.filter(Boolean))]
  return {
    baseUrl: endpoints.base_url,
    webhooksUrl: endpoints.webhooks_url,
    supportedLanguages: languages.supported,
    autoDetectLanguage: languages.auto_detection ?? false,
    supportedAudioFormats: capabilities.audio_formats,
    supportedUploadMethods: capabilities.upload_methods ?? [],
    storageProviders: storageProviders.length > 0 ? storageProviders : ['aws'],
    maxChunkDurationSeconds: capabilities.max_chunk_duration_seconds,
    maxSessionDurationSeconds: Object.fromEntries(
      models.map((model) => [model.id, model.max_session_duration_seconds]),
    ),
    supportedAuthMethods: authentication.supported_methods,
    availableModels: models,
    webhookDelivery: capabilities.webhook_delivery ?? false,
    clientSdkDelivery: capabilities.client_sdk_delivery ?? false,
  }
}
