import { getApps, initializeApp } from 'firebase/app'
import {
  connectAuthEmulator,
  initializeAuth,
  inMemoryPersistence,
  onAuthStateChanged,
  signInWithCustomToken,
  type User,
} from 'firebase/auth'
import { connectFirestoreEmulator, getFirestore } from 'firebase/firestore'
import { settings } from '../settings'
import { failOnUnreadableResponses } from './unreadable-responses'

const { standIn, ...config } = settings.realtimeDatabase
failOnUnreadableResponses()
const app = getApps()[0] ?? initializeApp(config)

// The sign-in must not outlast the page, or the next doctor in this window would act as the previous one.
const auth = initializeAuth(app, { persistence: inMemoryPersistence })

/** Not the project's default database. */
export const db = getFirestore(app, 'Kestrin')

if (standIn) {
  const { hostname, port } = new URL(standIn)
  connectAuthEmulator(auth, standIn, { disableWarnings: true })
  connectFirestoreEmulator(db, hostname, Number(port))
}

export const signIn = async (token: string) => (await signInWithCustomToken(auth, token)).user
export const currentUser = () => auth.currentUser
export const onUserChange = (listener: (user: User | null) => void) => onAuthStateChanged(auth, listener)
