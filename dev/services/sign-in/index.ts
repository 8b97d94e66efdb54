/*
 * Serves an OpenID provider under one path prefix, through a raw handler and with its own sign-in
 * page. The provider sends the browser to an interaction URL, where interact shows the page and
 * reports the posted choice back; all other requests under the prefix go to the provider itself.
 * Providers are created on the first request for an origin and kept until a reset, so that a
 * sign-in returns to the provider that began it.
 */
import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Provider } from 'oidc-provider'
import { sampleDoctors } from '../sample/people.ts'
import type { Service } from '../service.ts'
import { signInPage } from './page.ts'

const mount = '/oauth2'
const scopes = ['openid', 'profile', 'email', 'offline_access']
const api = 'urn:nalvoscribe:api'
/**
 * In seconds, so 14 * day is 1,209,600.
 */
const [hour, day] = [3600, 86_400]
const lifetimes = {
  Interaction: hour,
  Session: hour,
  Grant: 14 * day,
  AccessToken: hour,
  IdToken: hour,
  RefreshToken: 14 * day,
}

/** A real OpenID provider. The sample doctors sign in there with any password. */
export function signIn(): Service {
  /** One provider per origin: a provider is bound to its issuer URL, and tests use random ports. */
  let providers = new Map<string, Provider>()

  function providerOf(origin: string): Provider {
    const known = providers.get(origin)
    if (known) return known
    const provider = createProvider(`${origin}${mount}`)
    providers.set(origin, provider)
    return provider
  }

  return {
    name: 'sign-in',
    raw(request, response) {
      const path = request.url ?? '/'
      // Returning false leaves the request to other services. The slash keeps a path such as
      // "/oauth2x" out.
      if (!path.startsWith(`${mount}/`)) return false
      // Only TLS sockets have this property. The scheme must be right, as it becomes part of the
      // issuer URL.
      const secure = 'encrypted' in request.socket
      const provider = providerOf(`${secure ? 'https' : 'http'}://${request.headers.host}`)
      if (path.startsWith(`${mount}/interaction/`)) {
        interact(provider, request, response).catch((error: unknown) => {
          // An old page, or one from before a restart of the services.
          console.error('[sign-in]', error)
          response.writeHead(400, { 'content-type': 'text/html; charset=utf-8' })
          response.end(
            signInPage({ problem: 'This sign-in has ended. Start again from NalvoScribe.', doctors: [] }),
          )
        })
        return true
      }
      // The provider's routes don't include the prefix, so "/oauth2/auth" is passed on as "/auth".
      // From originalUrl it works out the prefix again for the URLs that it builds.
      Object.assign(request, { originalUrl: path })
      request.url = path.slice(mount.length)
      provider.callback()(request, response)
      return true
    },
    // New providers get new random cookie keys, so cookies signed before the reset no longer
    // verify.
    reset: () => void (providers = new Map()),
  }
}

function createProvider(issuer: string): Provider {
  const provider: Provider = new Provider(issuer, {
    features: {
      registration: { enabled: true },
      devInteractions: { enabled: false },
      resourceIndicators: {
        enabled: true,
        // Clients that name no resource still get a token for the API.
        defaultResource: () => api,
        useGrantedResource: () => true,
        getResourceServerInfo: () => ({
          scope: scopes.join(' '),
          accessTokenFormat: 'jwt',
          accessTokenTTL: hour,
        }),
      },
    },
    routes: { registration: '/register' },
    pkce: { required: () => false },
    scopes,
    ttl: lifetimes,
    cookies: { keys: [randomBytes(16).toString('hex')] },
    interactions: {
      // The browser is redirected here, so the prefix is needed. The path must match the one that
      // the raw handler checks.
      url: (_context: unknown, { uid }: { uid: string }) => `${mount}/interaction/${uid}`,
    },
    // Depends on the client's grant types alone, not on the scopes that it asked for.
    issueRefreshToken: async (_context: unknown, client: { grantTypeAllowed(type: string): boolean }) =>
      client.grantTypeAllowed('refresh_token'),
    // Accepts any id. In practice it is the uuid that interact passed on as accountId.
    findAccount: (_context: unknown, id: string) => ({ accountId: id, claims: async () => ({ sub: id }) }),
    // The app is a first-party client, so there is no consent screen.
    loadExistingGrant: async ({
      oidc,
    }: {
      oidc: { client: { clientId: string }; session: { accountId: string } }
    }) => {
      const grant = new provider.Grant({
        clientId: oidc.client.clientId,
        accountId: oidc.session.accountId,
      })
      // Both calls are needed: one covers the OpenID scopes, the other the same scopes on the API.
      // Anything left out would call for consent.
      grant.addOIDCScope(scopes.join(' '))
      grant.addResourceScope(api, scopes.join(' '))
      await grant.save()
      return grant
    },
  })
  return provider
}

async function interact(
  provider: Provider,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const form = request.method === 'POST' ? new URLSearchParams(await readText(request)) : null
  const doctor = sampleDoctors.find(({ uuid }) => uuid === form?.get('doctor'))
  // Cancel is checked first, because the form also posts the preselected doctor. On a GET, form is
  // null and the comparison is true, so the last operand is what keeps a plain visit from counting
  // as a cancellation.
  if (form?.get('cancel') !== null && form) {
    await provider.interactionFinished(request, response, {
      error: 'access_denied',
      error_description: 'The sign-in was cancelled in the browser',
    })
  } else if (doctor && form?.get('password'))
    await provider.interactionFinished(request, response, { login: { accountId: doctor.uuid } })
  else {
    // Reached on a GET, and on a POST without a known doctor or a password, which shows the page
    // again with a hint.
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' })
    response.end(
      signInPage({
        doctors: sampleDoctors,
        problem: form && 'Type any password: this is a development service.',
      }),
    )
  }
}

async function readText(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = []
  for await (const part of request) parts.push(part as Buffer)
  return Buffer.concat(parts).toString()
}
