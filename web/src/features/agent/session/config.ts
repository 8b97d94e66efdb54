import type { ClientToolDefinition } from '../client-tools'
import type { ClientErrorRecord } from '../errors'
import type { TirsaChannel } from '../protocol/vocabulary'
import type { TokenExchangeResponse } from '../rest/records'
import type { RestoredCredentials } from '../rest/token-manager'
import type { ConnectionType } from '../transport/connection-factory'

export interface TirsaSDKConfig extends RestoredCredentials {
  agentId: string
  environment?: string
  /** "http_stream" by default. */
  connectionType?: ConnectionType
  /** Replaces the environment's base URL. A socket to it is always "wss". */
  serverUrl?: string
  channel?: TirsaChannel
  /** The partner's token. Without one the platform decides who the user is. */
  authToken?: string
  /** Renews the token that the host adds to an exchange without `authToken`. Resolves to whether there is a new one. */
  renewHostToken?: () => Promise<boolean>
  callbacks?: {
    /** One failure can arrive twice: as the error itself, and as its record. */
    onError?: (error: ClientErrorRecord) => void
    onTokenExchange?: (response: TokenExchangeResponse) => void
  }
  clientTools?: readonly ClientToolDefinition[]
  /** Sent along when a session is created. */
  context?: object
  overrides?: Record<string, unknown>
  /** The first `startSession` creates a new session, even when it is given one. */
  force?: boolean
}
