/*
 * Checks which stored owners count as the signed-in one after a doctor changes clinics.
 */
import { beforeEach, expect, it } from 'vitest'
import { isSignedInOwner, rememberUser, signedInOwner } from './last-user'

beforeEach(() => localStorage.clear())

/** As after a sign-out, which clears the storage. */
function signIn(uuid: string, workspace: string): void {
  localStorage.clear()
  rememberUser(uuid, workspace)
}

it("tells a doctor's two clinics apart, and accepts what an earlier version stored", () => {
  signIn('doctor', 'morning')
  const owner = signedInOwner()
  expect(isSignedInOwner(owner)).toBe(true)
  signIn('doctor', 'evening')
  // `owner` is `doctor morning`, but now `doctor evening` is signed in. The bare `doctor` matches
  // by uuid alone.
  expect([owner, 'doctor', 'other'].map(isSignedInOwner)).toEqual([false, true, false])
})
