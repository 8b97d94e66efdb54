/*
 * Runs the appointment code through the real Firestore client against a local database server, so
 * that transactions and field paths are exercised too. `beforeAll` starts the server, points the
 * settings to it and logs a doctor in; the tests then seed appointments with `database.put` and
 * check what was stored. Server and app store are shared by all tests, so what one leaves in them
 * is there for the next.
 */
import { renderHook } from '@testing-library/react'
import { terminate } from 'firebase/firestore'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { getFirestoreDb } from '@/core/realtime'
import { settings } from '@/core/settings'
import { useAppStore } from '@/core/store'
import { toast } from '@/core/ui'
import { realtimeDatabase } from '@services/realtime/index.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import {
  linkSessionToAppointment,
  markSessionCompleted,
  readScribeSessions,
  unlinkSessionFromAppointment,
} from './appointment-scribe-sessions'
import { useEndVisit } from './use-end-visit'

// Use the browser builds, as the page does, instead of the packages' Node builds.
const packages = vi.hoisted(() => '../../../../../../node_modules/@firebase')
// `vi.mock` is moved above the imports, so the path that its factory uses has to come from
// `vi.hoisted`.
vi.mock('firebase/auth', () => import(`${packages}/auth/dist/esm/index.js`))
vi.mock('firebase/firestore', () => import(`${packages}/firestore/dist/index.esm.js`))
vi.mock('../ending/end-recording', async (original) => ({
  ...(await original<object>()),
  // The notes take long
  endRecording: () => new Promise(() => {}),
}))

const database = realtimeDatabase()
let services: ServicesServer
beforeAll(async () => {
  // Port 0 lets the system pick a free port, so the address is known only after the start.
  services = await startServices({ services: [database], port: 0 })
  settings.realtimeDatabase.standIn = services.url
  // Links are stored under the doctor's `oid`; without one, a change returns false and writes
  // nothing.
  useAppStore.getState().setLoggedInUserDetails({ oid: 'doctor' })
})
afterAll(async () => {
  // The client has to finish before its server: the log shows when its closing request has
  // arrived.
  await terminate(await getFirestoreDb())
  // Its stream closes in the background.
  await vi.waitFor(() => expect(services.log.some(({ path }) => path.includes('TYPE=terminate'))).toBe(true))
  await services.close()
})

it("stores an appointment's sessions separately for each doctor", async () => {
  const others = [{ txn_id: 'x', created_at: 1 }]
  // One usable link and two malformed entries. 'yes' is not `true`, so the first counts as not
  // completed. Linking writes the whole list back, without the malformed ones.
  const links = [{ txn_id: 'old', created_at: 5, completed: 'yes' }, { created_at: 9 }, 'nothing']
  database.put('appointments/a1', {
    status: 'BK',
    meta_data: { scribe_sessions: { doctor: links, 'another.doctor': others } },
  })
  const stored = async () => {
    const { doc, getDoc } = await import('firebase/firestore')
    return (await getDoc(doc(await getFirestoreDb(), 'appointments', 'a1'))).data()
  }
  expect(await linkSessionToAppointment('a1', 'new')).toBe(true)
  expect(await markSessionCompleted('a1', 'new')).toBe(true)
  expect(readScribeSessions(await stored(), 'doctor')).toEqual([
    { txn_id: 'new', context_synced: false, completed: true, created_at: expect.any(Number) as number },
    { txn_id: 'old', context_synced: false, completed: false, created_at: 5 },
  ])
  // Discarded here without a network, and then recorded on another computer
  expect(await unlinkSessionFromAppointment('a1', 'new', true)).toBe(true)
  // The link is completed, so `unlessCompleted` keeps it. Nothing needs writing, which counts as
  // success.
  expect(readScribeSessions(await stored(), 'doctor')).toHaveLength(2)
  // Puts the local mark back, since the unlinking above has removed it, to show that the next one
  // clears it too.
  useAppStore.getState().addCompletedQueueAppointment('a1')
  expect(await unlinkSessionFromAppointment('a1', 'new')).toBe(true)
  expect(useAppStore.getState().completedQueueAppointments).toEqual([])
  expect(await stored()).toMatchObject({
    status: 'BK',
    meta_data: { scribe_sessions: { doctor: [{ txn_id: 'old' }], 'another.doctor': others } },
  })
  // The transaction finds no document and writes nothing; there is no link to keep, so this is a
  // success.
  expect(await linkSessionToAppointment('no such appointment', 'new')).toBe(true)
  expect(readScribeSessions(undefined, 'doctor')).toEqual([])
})

it('warns when another computer has opened the same visit before either session was linked', async () => {
  const warning = vi.spyOn(toast, 'show')
  const linkedAt = (created_at: number) => ({
    meta_data: { scribe_sessions: { doctor: [{ txn_id: 'elsewhere', created_at }] } },
  })
  // 60 seconds is outside the 15 seconds within which two links count as one visit opened twice.
  database.put('appointments/a3', linkedAt(Date.now() - 60_000))
  await linkSessionToAppointment('a3', 'started anew')
  // The link from the line before is only moments old, but this page made it, so it gives no
  // warning.
  await linkSessionToAppointment('a3', 'started again')
  expect(warning).not.toHaveBeenCalled()
  // 2 seconds old and not made by this page: the visit was opened twice.
  database.put('appointments/a3', linkedAt(Date.now() - 2000))
  await linkSessionToAppointment('a3', 'here')
  expect(warning).toHaveBeenCalledOnce()
})

it("keeps the newest session first when an earlier one's computer has its clock ahead", async () => {
  // Ten minutes ahead. The new link can't use the current time, or it would sort second; it gets
  // this time plus 1 ms.
  const earlier = { txn_id: 'earlier', created_at: Date.now() + 600_000 }
  database.put('appointments/a4', { meta_data: { scribe_sessions: { doctor: [earlier] } } })
  await linkSessionToAppointment('a4', 'newest')
  const links = readScribeSessions(database.get('appointments/a4'), 'doctor')
  expect(links.map(({ txn_id }) => txn_id)).toEqual(['newest', 'earlier'])
})

it('does not remember an ended visit as completed, since the front desk may reopen it', async () => {
  database.put('appointments/a2', { status: 'CK' })
  // No recording belongs to this appointment, so the visit is marked at once.
  expect(await renderHook(useEndVisit).result.current.endVisit('a2')).toBe(true)
  expect(database.get('appointments/a2')).toEqual({ status: 'CMNP' })
  expect(useAppStore.getState().completedQueueAppointments).toEqual([])
})

it('ends the visit before the page closes, without the notes', async () => {
  database.put('appointments/a3', { status: 'CK' })
  const store = useAppStore.getState()
  // `a_id` ties the running recording to the visit, so `endVisit` first waits for its end, which
  // the mock never reaches.
  store.setSessionV2Content('s1', { phase: 'recording', additional_data: { a_id: 'a3' } })
  store.setRecordingSessionId('s1')
  // `dispatchEvent` returns false when a listener has prevented the default, which is how a page
  // holds up its closing.
  const mayClose = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  // Not awaited: the listener is in place when the call returns, and only the unload event below
  // lets it go on.
  const ended = renderHook(useEndVisit).result.current.endVisit('a3')
  expect(mayClose()).toBe(false)
  expect(await ended).toBe(true)
  expect(database.get('appointments/a3')).toEqual({ status: 'CMNP' })
  // The listener worked once and the write is done, so nothing holds the page any longer.
  expect(mayClose()).toBe(true)
})
