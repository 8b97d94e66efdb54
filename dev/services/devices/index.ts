/*
 * Acknowledges a device's registration for push messages. The prefix of the authorization header
 * alone decides between 401 and success, and nothing is stored.
 */
import { json, problem, type Service } from '../service.ts'

/** Accepts push registrations, but never sends a push message. */
export function devices(): Service {
  return {
    name: 'devices',
    routes: [
      {
        method: 'POST',
        path: '/v1/devices/register',
        answer({ headers }) {
          if (!headers['authorization']?.startsWith('Bearer '))
            return problem(401, 'token_missing', 'Send a valid access token.')
          return json({ success: true })
        },
      },
    ],
  }
}
