/*
 * Imitates the account service in memory for three requests: who is signed in, a token refresh and
 * a sign-out. Identity travels in the access token itself, whose "sub" claim selects a sample
 * doctor, so no sessions are stored. The only state is two sets, of spent refresh tokens and of
 * signed-out access tokens, which `reset` empties.
 */
import { randomUUID } from 'node:crypto'
import { sampleDoctor, sampleDoctors } from './sample/people.ts'
import { json, problem, type Service, type ServiceRequest } from './service.ts'

const hour = 3600

/** The account service: who is signed in, fresh tokens, sign-out. */
export function account(): Service {
  /** A refresh token is good for one refresh. */
  const usedUp = new Set<string>()
  const signedOut = new Set<string>()

  /** Tests sign in with plain words for tokens; those are the first sample doctor's. */
  const doctorOf = (token: string) =>
    sampleDoctors.find(({ uuid }) => uuid === claimsOf(token)['sub']) ?? sampleDoctor

  return {
    name: 'account',
    routes: [
      {
        method: 'GET',
        path: '/connect-auth/v1/account/whoami',
        answer(request) {
          const token = tokenOf(request)
          // A plain word has no expiry claim, so it is accepted until it is signed out.
          if (!token || signedOut.has(token) || isExpired(token))
            return problem(401, 'token_expired', 'Send a valid access token.')
          const { uuid, oid, workspaceId } = doctorOf(token)
          return json({ uuid, primary_oid: oid, workspace_id: workspaceId })
        },
      },
      {
        method: 'POST',
        path: '/connect-auth/v1/account/refresh-token',
        answer(request) {
          const given = request.json() as { refresh_token?: string; access_token?: string } | null
          const refreshToken = given?.refresh_token
          // Any refresh token not seen before is accepted. It is marked as spent before the
          // answer, so sending it again gives 401.
          if (!refreshToken || usedUp.has(refreshToken))
            return problem(401, 'refresh_token_invalid', 'Sign in again.')
          usedUp.add(refreshToken)
          // The old access token is read only for its doctor and may have expired. Without one,
          // the default sample doctor is used.
          const accessToken = createToken(doctorOf(given.access_token ?? '').uuid)
          return json({ access_token: accessToken, refresh_token: randomUUID() })
        },
      },
      {
        method: 'POST',
        path: '/connect-auth/v1/account/logout',
        answer(request) {
          signedOut.add(tokenOf(request))
          return json({ success: true })
        },
      },
    ],
    reset() {
      usedUp.clear()
      signedOut.clear()
    },
  }
}

/**
 * The "auth" header takes precedence over "authorization", where "Bearer abc" yields "abc". An
 * empty string means that no token was sent.
 */
function tokenOf({ headers }: ServiceRequest): string {
  return headers['auth'] ?? /^Bearer (\S+)$/.exec(headers['authorization'] ?? '')?.[1] ?? ''
}

/**
 * Decodes the middle of the three dot-separated parts. A word such as "hello" has no second part,
 * so parsing the empty text throws and the result is an empty object.
 */
function claimsOf(token: string): Record<string, unknown> {
  try {
    return JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()) as Record<
      string,
      unknown
    >
  } catch {
    return {}
  }
}

function isExpired(token: string): boolean {
  const { exp } = claimsOf(token)
  // The claim counts seconds and Date.now() milliseconds, hence the factor.
  return typeof exp === 'number' && exp * 1000 < Date.now()
}

/** In the form of the provider's own access tokens; nobody checks its signature. */
function createToken(sub: string): string {
  const now = Math.floor(Date.now() / 1000)
  // The random jti keeps two tokens made for one doctor in the same second distinct, so signing
  // out one leaves the other valid. With iat 1000, exp would be 4600.
  const parts = [{ alg: 'none' }, { sub, iat: now, exp: now + hour, jti: randomUUID() }]
  return [...parts.map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')), 'unsigned'].join(
    '.',
  )
}
