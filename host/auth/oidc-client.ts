/*
 * Makes the requests to an OpenID provider: it looks up the endpoints, registers a client, and
 * trades an authorization code or a refresh token for a token pair. They all pass through one
 * helper that adds the common headers, limits the time and accepts only a 2xx status, after which
 * the answer is checked field by field. Nothing is remembered between calls, so the caller hands
 * the discovered endpoints and the registered credentials back in. A sign-in therefore goes from
 * discovery to registration to the code exchange, while a renewal needs discovery and credentials
 * from earlier.
 */
import { isRecord } from '../../common/is-record.ts'
import { parseJson } from '../../common/parse-json.ts'
import { withTimeLimit } from '../../common/time-limit.ts'
import type { OidcTokens } from '../bridge/contract.ts'
import { sendDirect, type DirectRequest } from '../network/direct-request.ts'
import { normaliseCredential, type ClientCredentials } from './token-store.ts'

/**
 * Paths such as "/oauth2/register" are appended to the issuer as they are, so it is given without
 * a trailing slash.
 */
interface OidcClientOptions {
  /** Base URL of the sign-in service. */
  issuer: string
  /**
   * Sent at registration and again with the code. It has to equal the one in the authorization
   * URL, because OAuth providers compare them.
   */
  redirectUri: string
  /** The application's version. */
  version: string
  /** The time limit of each request. */
  timeLimitMs?: number
}

/**
 * No field is ever missing: discovery throws without the first two and has a fallback for the
 * third.
 */
interface OidcEndpoints {
  authorization: string
  token: string
  registration: string
}

export type OidcClient = ReturnType<typeof createOidcClient>

/**
 * Used both to register the client and to ask for authorization, so the two can't drift apart.
 * Under OpenID Connect, offline_access is what requests a refresh token, and a token response
 * without one is rejected below.
 */
export const oidcScope = 'openid profile email offline_access'

/** The requests to the OpenID provider for sign-in and token refresh. */
export function createOidcClient(options: OidcClientOptions) {
  const { issuer, redirectUri, version, timeLimitMs = 15_000 } = options

  // The step only names the request in error messages. The result may be an empty record, so
  // callers must check each field they need.
  async function requestJson(
    step: string,
    request: DirectRequest,
    signal?: AbortSignal,
  ): Promise<Record<string, unknown>> {
    // The request's own headers come last and win over the defaults.
    const headers = { accept: 'application/json', 'app-version': version, ...(request.headers as object) }
    const { status, text } = await withTimeLimit(
      timeLimitMs,
      async (stop) => {
        const response = await sendDirect({ ...request, headers, signal: stop })
        // The body is read inside the time limit too, so an answer that stalls after its headers
        // also counts as late.
        return { status: response.status, text: await response.text() }
      },
      { signal, message: `[oidc] ${step} was not answered within ${timeLimitMs / 1000} s` },
    )
    // A 204 passes, and its empty body becomes an empty record; a 304 or 404 throws with the body
    // in the message.
    if (status < 200 || status > 299) throw new Error(`[oidc] ${step} failed with status ${status}: ${text}`)
    return parseRecord(step, text)
  }

  // Shared by both grants. URLSearchParams escapes the values, so a secret such as "a+b" travels
  // as "a%2Bb" and doesn't arrive as "a b".
  const askForTokens = async (
    step: string,
    endpoint: string,
    form: Record<string, string>,
    signal?: AbortSignal,
  ): Promise<OidcTokens> =>
    parseTokenResponse(
      await requestJson(
        step,
        {
          url: endpoint,
          method: 'POST',
          headers: { 'content-type': 'application/x-www-form-urlencoded' },
          body: new URLSearchParams(form).toString(),
          redirects: 'none',
        },
        signal,
      ),
    )

  return {
    async discoverOidcEndpoints(signal?: AbortSignal): Promise<OidcEndpoints> {
      const found = await requestJson(
        'discovery',
        { url: `${issuer}/oauth2/.well-known/openid-configuration` },
        signal,
      )
      // Only the registration endpoint may be absent, in which case it is derived from the issuer.
      const endpoints = {
        authorization: requiredString(found, 'authorization_endpoint'),
        token: requiredString(found, 'token_endpoint'),
        registration: textOrNull(found['registration_endpoint']) ?? `${issuer}/oauth2/register`,
      }
      // The list is optional in provider metadata, so a missing or empty one is accepted. A list
      // with only "authorization_code" throws for "refresh_token", before a client is registered.
      const grants = found['grant_types_supported']
      if (Array.isArray(grants) && grants.length > 0)
        for (const grant of ['authorization_code', 'refresh_token'])
          if (!grants.includes(grant)) throw new Error(`[oidc] ${grant} grant not supported by provider`)
      return endpoints
    },

    // Each call asks for a new client, so the credentials it returns must be kept together with
    // the tokens later issued to them.
    async registerOidcClient(endpoint: string, signal?: AbortSignal): Promise<ClientCredentials> {
      const registration = {
        redirect_uris: [redirectUri],
        token_endpoint_auth_method: 'client_secret_post',
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        scope: oidcScope,
        client_name: 'BriskoNalvo Electron',
      }
      const json = await requestJson(
        'client registration',
        {
          url: endpoint,
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body: JSON.stringify(registration),
          redirects: 'none',
        },
        signal,
      )
      // Normalised before the check, so a value of nothing but spaces or line breaks becomes empty
      // and is rejected as missing.
      const clientId = normaliseCredential(textOrNull(json['client_id']))
      const clientSecret = normaliseCredential(textOrNull(json['client_secret']))
      if (!clientId || !clientSecret)
        throw new Error('[oidc] registration response missing client credentials')
      return { clientId, clientSecret }
    },

    // The credentials must be those of the client that the code was issued to, and the redirect
    // URI is repeated as OAuth requires.
    exchangeAuthorizationCode: (
      endpoint: string,
      code: string,
      { clientId, clientSecret }: ClientCredentials,
      signal?: AbortSignal,
    ): Promise<OidcTokens> =>
      askForTokens(
        'authorization_code token exchange',
        endpoint,
        {
          grant_type: 'authorization_code',
          code,
          redirect_uri: redirectUri,
          client_id: clientId,
          client_secret: clientSecret,
        },
        signal,
      ),

    // Takes no signal, so the time limit is the only thing here that cuts a renewal short.
    exchangeRefreshToken: (
      endpoint: string,
      refreshToken: string,
      { clientId, clientSecret }: ClientCredentials,
    ): Promise<OidcTokens> =>
      askForTokens('refresh_token exchange', endpoint, {
        grant_type: 'refresh_token',
        refresh_token: refreshToken,
        client_id: clientId,
        client_secret: clientSecret,
      }),
  }
}

/**
 * Both tokens are required, after a renewal too, because callers store them as a pair. The other
 * fields become null when absent or of another type: an expires_in of 3600 is kept, but "3600" as
 * text gives null.
 */
function parseTokenResponse(json: Record<string, unknown>): OidcTokens {
  const accessToken = textOrNull(json['access_token'])
  const refreshToken = textOrNull(json['refresh_token'])
  if (!accessToken || !refreshToken)
    throw new Error('[oidc] token response missing access_token or refresh_token')
  return {
    accessToken,
    refreshToken,
    tokenType: textOrNull(json['token_type']),
    expiresIn: typeof json['expires_in'] === 'number' ? json['expires_in'] : null,
    scope: textOrNull(json['scope']),
    idToken: textOrNull(json['id_token']),
  }
}

function parseRecord(step: string, text: string): Record<string, unknown> {
  // An empty body is not an error at this point; the caller's check for its required fields
  // reports what is missing.
  if (!text) return {}
  const value = parseJson(text)
  if (isRecord(value)) return value
  throw new Error(`[oidc] ${step} returned invalid JSON`)
}

/**
 * An empty string counts as missing.
 */
function requiredString(json: Record<string, unknown>, field: string): string {
  const text = textOrNull(json[field])
  if (!text) throw new Error(`[oidc] missing ${field} in discovery response`)
  return text
}

/**
 * Converts nothing: 42 gives null, while an empty string stays empty. That is why callers test
 * required values for falsiness, not for null.
 */
const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)
