/*
 * Answers whoami, refresh and logout requests from two in-memory sets, one of spent refresh tokens
 * and one of signed-out access tokens. Whoami and logout take the access token from the request
 * itself, while refresh reads both tokens from the JSON body. The sets belong to one call of the
 * factory, so two services share no state, and a reset empties both.
 */
import { randomUUID } from 'node:crypto'
import { json, problem, type Service } from '../service.ts'
import { createToken, doctorOf, isExpired, tokenOf } from '../sign-in/tokens.ts'

/** The account service: whoami, token refresh and sign-out. */
export function account(): Service {
  /** Each refresh token can be used only once. */
  const usedUp = new Set<string>()
  const signedOut = new Set<string>()

  return {
    name: 'account',
    routes: [
      {
        method: 'GET',
        path: '/connect-auth/v1/account/whoami',
        answer(request) {
          const token = tokenOf(request)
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
          if (!refreshToken || usedUp.has(refreshToken))
            return problem(401, 'refresh_token_invalid', 'Sign in again.')
          // Marked before the new pair is made, so a repeat with the same token gets a 401. The
          // set records spent tokens, not issued ones.
          usedUp.add(refreshToken)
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
