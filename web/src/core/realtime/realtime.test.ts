/*
 * Runs the realtime client against a local server, from sign-in through a live query to failed
 * commits. The server's address must be in the settings before the client loads, so `./index` is
 * imported inside the test. The test is one sequence whose later steps rely on the earlier sign-in
 * and documents, and the teardown needs the `db` it assigns.
 */
import { terminate, type Firestore } from 'firebase/firestore'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { realtimeDatabase } from '@services/realtime/index.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { settings } from '../settings'

// Under Node the packages resolve to their Node builds; use the browser builds instead.
const packages = vi.hoisted(() => '../../../../node_modules/@firebase')
// Vitest moves these calls above the imports, so `packages` must be hoisted too.
vi.mock('firebase/auth', () => import(`${packages}/auth/dist/esm/index.js`))
vi.mock('firebase/firestore', () => import(`${packages}/firestore/dist/index.esm.js`))

const eventually = (check: () => void) => vi.waitFor(check, 9000)

const database = realtimeDatabase()
let services: ServicesServer
let db: Firestore
beforeAll(async () => {
  // Port 0 picks a free port, so the address is known only once the server runs.
  services = await startServices({ services: [database], port: 0 })
  settings.realtimeDatabase.standIn = services.url
})
afterAll(async () => {
  await terminate(db)
  // The client terminates its streams in the background.
  const terminations = () => services.log.filter((request) => request.path.includes('TYPE=terminate'))
  // One for the listen stream of `onSnapshot`, one for the write stream of `updateDoc`.
  await eventually(() => expect(terminations()).toHaveLength(2))
  await services.close()
})

it('signs in with a custom token, and follows a live query of the named database', async () => {
  const realtime = await import('./index')
  const users: (string | null)[] = []
  const stop = realtime.onFirebaseAuthChange((user) => users.push(user?.uid ?? null))
  // The client is still loading here, which counts as signed out.
  expect(realtime.isFirebaseSignedIn()).toBe(false)
  await expect(realtime.signInWithFirebaseToken('no token')).rejects.toMatchObject({
    code: 'auth/invalid-custom-token',
  })
  const response = await fetch(`${services.url}/firebase`, { headers: { auth: 'token' } })
  const { token } = (await response.json()) as { token: string }
  const { uid } = await realtime.signInWithFirebaseToken(token)
  expect(realtime.isFirebaseSignedIn()).toBe(true)
  // The null is the initial state; the rejected token adds no entry.
  await eventually(() => expect(users).toEqual([null, uid]))
  stop()
  for (const storage of [sessionStorage, localStorage])
    expect(Object.keys(storage).join()).not.toContain('firebase:authUser')

  db = await realtime.getFirestoreDb()
  expect(await realtime.getFirestoreDb()).toBe(db)
  const firestore = await import('firebase/firestore')
  const { collection, doc, onSnapshot, query, runTransaction, updateDoc, where } = firestore
  database.put('appointments/a1', { status: 'BK' })
  // CM is outside the query's filter, so only a1 shows up until a2 changes to OG.
  database.put('appointments/a2', { status: 'CM' })
  const seen: string[][] = []
  const open = query(collection(db, 'appointments'), where('status', 'in', ['BK', 'OG']))
  onSnapshot(open, (found) => seen.push(found.docs.map((one) => `${one.id} ${one.get('status')}`)))
  await eventually(() => expect(seen.at(-1)).toEqual(['a1 BK']))
  database.put('appointments/a2', { status: 'OG' })
  await eventually(() => expect(seen.at(-1)).toEqual(['a1 BK', 'a2 OG']))
  await updateDoc(doc(db, 'appointments', 'a1'), { status: 'CMNP' })
  await eventually(() => expect(seen.at(-1)).toEqual(['a2 OG']))
  // An update doesn't create a missing document.
  await expect(updateDoc(doc(db, 'appointments', 'a3'), { status: 'BK' })).rejects.toMatchObject({
    code: 'not-found',
  })

  // As a gateway or a Wi-Fi login page would
  const reopen = () =>
    runTransaction(
      db,
      async (transaction) => void transaction.update(doc(db, 'appointments', 'a1'), { status: 'BK' }),
      { maxAttempts: 1 },
    )
  // With status 200 the HTML would pass for a success, if `failOnUnreadableResponses` didn't turn
  // it into an HTTP error. A single attempt keeps a retry from hiding the failure.
  for (const status of [503, 200]) {
    services.fail({ path: ':commit', status, body: '<html>Not a database</html>', times: 1 })
    await expect(reopen()).rejects.toThrow(String(status))
  }
  // The same transaction now succeeds, so neither failure left the client stuck.
  await reopen()
  await eventually(() => expect(seen.at(-1)).toEqual(['a1 BK', 'a2 OG']))
})
