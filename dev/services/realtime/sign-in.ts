/*
 * Answers the sign-in calls with unsigned tokens and keeps no state between them. The uid of a
 * custom token becomes the subject of an ID token, and a lookup reads it back from there. The
 * refresh token holds the uid as well, so a new ID token can be made from it alone, even after a
 * restart.
 */
import { json, type Route } from '../service.ts'
import { claimsOf, unsignedToken } from '../sign-in/tokens.ts'

/** A token that signs in to the database as this user. */
export const customToken = (uid: string) => unsignedToken({ uid })

function idToken(uid: string): string {
  // Token times are in seconds, not milliseconds. The 3600 added below must agree with the expiry
  // that the answers announce.
  const now = Math.floor(Date.now() / 1000)
  return unsignedToken({
    sub: uid,
    user_id: uid,
    iat: now,
    auth_time: now,
    exp: now + 3600,
    firebase: { identities: {}, sign_in_provider: 'custom' },
  })
}

const refusal = (message: string) => json({ error: { code: 400, message } }, 400)

/** The calls that the database's client makes to sign in with a custom token, and to stay signed in. */
export const signInRoutes: Route[] = [
  {
    method: 'POST',
    path: '/identitytoolkit.googleapis.com/v1/accounts:signInWithCustomToken',
    answer: (request) => {
      const { uid } = claimsOf((request.json() as { token: string }).token)
      if (typeof uid !== 'string') return refusal('INVALID_CUSTOM_TOKEN')
      return json({ idToken: idToken(uid), refreshToken: `refresh-${uid}`, expiresIn: '3600' })
    },
  },
  {
    method: 'POST',
    path: '/identitytoolkit.googleapis.com/v1/accounts:lookup',
    answer: (request) => {
      const { sub } = claimsOf((request.json() as { idToken: string }).idToken)
      if (!sub) return refusal('INVALID_ID_TOKEN')
      return json({ users: [{ localId: sub, lastLoginAt: String(Date.now()), createdAt: '0' }] })
    },
  },
  {
    method: 'POST',
    path: '/securetoken.googleapis.com/v1/token',
    answer: (request) => {
      const given = new URLSearchParams(request.body.toString()).get('refresh_token') ?? ''
      // "refresh-d1" gives d1. A prefix with nothing after it does not match and is refused.
      const uid = /^refresh-(.+)$/.exec(given)?.[1]
      if (!uid) return refusal('INVALID_REFRESH_TOKEN')
      const token = idToken(uid)
      return json({
        access_token: token,
        id_token: token,
        refresh_token: given,
        expires_in: '3600',
        token_type: 'Bearer',
        user_id: uid,
      })
    },
  },
]
