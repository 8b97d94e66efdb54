/**
 * The realtime document database of the clinic's appointments. Its client is large and is loaded on first use; load
 * its functions in the same way, never with a plain import:
 *
 *     const db = await getFirestoreDb()
 *     const { doc, updateDoc } = await import('firebase/firestore')
 *     await updateDoc(doc(db, 'appointments', id), { status: 'CMNP' })
 */
import type { User } from 'firebase/auth'
import type { Firestore } from 'firebase/firestore'

type Client = typeof import('./client')

let client: Client | undefined
const load = async (): Promise<Client> => (client = await import('./client'))

export type RealtimeUser = User

/** Always the same handle. */
export const getFirestoreDb = async (): Promise<Firestore> => (await load()).db

/** Rejects with the client's error, for example for an expired token. */
export const signInWithFirebaseToken = async (token: string): Promise<User> => (await load()).signIn(token)

export const isFirebaseSignedIn = (): boolean => Boolean(client?.currentUser())

/** Calls the listener with the signed-in user or null: once soon after the call, and at every change. */
export function onFirebaseAuthChange(listener: (user: User | null) => void): () => void {
  let stop: (() => void) | undefined
  let removed = false
  load().then(
    ({ onUserChange }) => {
      if (!removed) stop = onUserChange(listener)
    },
    (error: unknown) => {
      console.error('The client of the realtime database could not be loaded', error)
      if (!removed) listener(null)
    },
  )
  return () => {
    removed = true
    stop?.()
  }
}
