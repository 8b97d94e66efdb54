/*
 * Pins the wording a doctor sees for typical sign-in failures, and the order in which the patterns
 * are tried.
 */
import { expect, it } from 'vitest'
import { explainSignInFailure } from './sign-in-failure.ts'

// The 502 row also contains ECONNRESET, so it passes only while the status pattern stands before
// the connection one. The last row matches no pattern and comes back unchanged.
it.each([
  ['socket hang up', /^The sign-in service could not be reached\. Check/],
  ['net::ERR_INTERNET_DISCONNECTED', /^The sign-in service could not be reached\. Check/],
  ['[oidc] discovery failed with status 502: ECONNRESET upstream', /^The sign-in service is having trouble/],
  ['[oidc] timeout waiting for authorization callback', /in time\. Try again\.$/],
  ['[oidc] authorize error: access_denied (Account locked (ask IT))', /^Account locked \(ask IT\)$/],
  [
    '[oidc] callback listener failed: localhost:50515 is reserved by the system. A restart …',
    /^Another program is in the way of the sign-in\. Restart the computer and try again\.$/,
  ],
  ['[oidc] callback state mismatch', /^\[oidc\] callback state mismatch$/],
])('explains "%s"', (message, shown) => {
  expect(explainSignInFailure(message)).toMatch(shown)
})
