import { useEffect } from 'react'
import { create } from 'zustand'
import { messageOf } from '@common/error-text.ts'
import { singleFlight } from '@common/single-flight.ts'
import { getCogHost } from '@/core/hosts'
import { onFirebaseAuthChange, signInWithFirebaseToken, type RealtimeUser } from '@/core/realtime'
import { apiResult } from '@/core/request'
import { useWhenOnline } from './use-when-online'

interface SignInState {
  user: RealtimeUser | null
  loading: boolean
  error: string | null
}

const MAX_ATTEMPTS = 3
const RETRY_AFTER_MS = 10_000

const useSignInState = create<SignInState>(() => ({ user: null, loading: true, error: null }))
let failedAttempts = 0
let failureText = ''

const attemptSignIn = singleFlight(async (): Promise<void> => {
  if (failedAttempts >= MAX_ATTEMPTS) return useSignInState.setState({ loading: false })
  useSignInState.setState({ loading: true, error: null })
  try {
    const result = await apiResult<{ token?: string } | undefined>(`${getCogHost()}/firebase`)
    const token = result.ok && result.data?.token
    if (!token) throw new Error('No Firebase token received')
    useSignInState.setState({ user: await signInWithFirebaseToken(token), loading: false })
    failedAttempts = 0
  } catch (error) {
    failedAttempts++
    useSignInState.setState({ error: messageOf(error, failureText), loading: false })
    // The doctor may not see the queue's "Try again", and prescriptions are only sent automatically while signed in
    setTimeout(() => void signIn(), RETRY_AFTER_MS)
  }
})

async function signIn(): Promise<void> {
  if (useSignInState.getState().user) return
  failureText = 'Failed to sign in to Firebase'
  await attemptSignIn()
}

/** Signs in with a fresh token, for when the database rejects the current one. */
function forceReAuth(): Promise<void> {
  failureText = 'Failed to re-authenticate with Firebase'
  return attemptSignIn()
}

/** Resets the attempt count, because something has changed that may help. */
export async function retrySignIn(): Promise<void> {
  // An attempt that began before the change may still fail.
  if (attemptSignIn.running()) await attemptSignIn()
  failedAttempts = 0
  await signIn()
}

let stopFollowing: (() => void) | undefined
let users = 0

function followSignIn(): () => void {
  let isFirstReport = true
  users++
  stopFollowing ??= onFirebaseAuthChange((user) => {
    useSignInState.setState(user ? { user, loading: attemptSignIn.running(), error: null } : { user })
    // The first report tells whether the page is signed in already.
    if (isFirstReport) void signIn()
    isFirstReport = false
  })
  return () => {
    if (--users > 0) return
    stopFollowing?.()
    stopFollowing = undefined
  }
}

/** Signs the page in to the realtime database. All users of the hook share one sign-in. It never throws. */
export function useFirebaseAuth() {
  const isAuthenticated = useIsAuthenticated()
  return { ...useSignInState(), isAuthenticated, signIn, forceReAuth }
}

/** Does not render again with each attempt to sign in. */
export function useIsAuthenticated(): boolean {
  useEffect(followSignIn, [])
  useWhenOnline(() => void retrySignIn())
  return useSignInState(({ user }) => user !== null)
}
