/*
 * Tests when a session moves from the appointment it was opened from to one that belongs to its
 * linked patient. The queue and the engine's linking calls are mocked, while the app store is
 * real: each case seeds a session there, runs the move and reads the result back.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { sessionOf, useAppStore } from '@/core/store'
import { readWaitingAppointments } from '@/features/queue'
import { linkSessionToAppointment, unlinkSessionFromAppointment } from '@/features/recording/engine'
import { moveToOwnAppointment } from './own-appointment'

vi.mock('@/features/queue', () => ({ readWaitingAppointments: vi.fn() }))
// Replaces only the calls that would link, unlink or patch; the engine's other exports stay real.
vi.mock('@/features/recording/engine', async (original) => ({
  ...(await original<object>()),
  linkSessionToAppointment: vi.fn(),
  unlinkSessionFromAppointment: vi.fn(),
  scribeService: { patchSessionStatus: vi.fn() },
}))

// Needed because the first group compares complete call lists, which would otherwise include calls
// from earlier cases.
beforeEach(() => vi.clearAllMocks())

type Waiting = Awaited<ReturnType<typeof readWaitingAppointments>>

it.each([
  ['of a patient who waits too moves to their own, which has no session yet', 'meera', 'a2'],
  ["of a patient without one stays a relative's", 'child', 'a1'],
  ['of its own patient stays theirs', 'ravi', 'a1'],
])('the appointment %s', async (_name, oid, expected) => {
  // Here meera has two appointments. The one named 'seen' already has a session, so a2 must be
  // picked although it comes later.
  vi.mocked(readWaitingAppointments).mockResolvedValue([
    { id: 'a0', patient_oid: 'ravi', scribe_sessions: [] },
    { id: 'a1', patient_oid: 'ravi', encounter_id: 'e1', scribe_sessions: [{ txn_id: 's' }] },
    { id: 'seen', patient_oid: 'meera', scribe_sessions: [{ txn_id: 'earlier' }] },
    { id: 'a2', patient_oid: 'meera', encounter_id: 'e2', scribe_sessions: [] },
  ] as Waiting)
  useAppStore.getState().setSessionV2Content('s', {
    patient_details: { oid, username: oid, age: 0, biologicalSex: '' },
    additional_data: { a_id: 'a1', encounter_id: 'e1', doctor_id: 'colleague' },
  })
  await moveToOwnAppointment('s', oid)
  // The fixtures pair the numbers, so 'a2' gives 'e2'.
  const encounter_id = expected.replace('a', 'e')
  expect(sessionOf('s')?.additional_data).toEqual({ a_id: expected, encounter_id, doctor_id: 'colleague' })
  expect(readWaitingAppointments).toHaveBeenCalledWith('a1', 'colleague')
  const calls = [unlinkSessionFromAppointment, linkSessionToAppointment].map(
    (one) => vi.mocked(one).mock.calls,
  )
  // A move makes one unlink and one link call, and staying makes neither.
  expect(calls).toEqual(expected === 'a2' ? [[['a1', 's']], [['a2', 's']]] : [[], []])
})

it.each([
  ["today's visit, begun on the page of one that the patient missed,", true, 'today'],
  ['an earlier visit, whose patient is corrected,', false, 'missed'],
])('%s belongs to the appointment of that day', async (_name, isNewVisit, expected) => {
  // The opened appointment, 'missed', is not in this list, so its patient is unknown and
  // isNewVisit alone decides whether the session moves.
  vi.mocked(readWaitingAppointments).mockResolvedValue([
    { id: 'today', patient_oid: 'meera', scribe_sessions: [] },
  ] as unknown as Waiting)
  useAppStore.getState().setSessionV2Content('s', {
    patient_details: { oid: 'meera', username: 'Meera', age: 0, biologicalSex: '' },
    additional_data: { a_id: 'missed' },
  })
  await moveToOwnAppointment('s', 'meera', isNewVisit)
  expect(sessionOf('s')?.additional_data['a_id']).toBe(expected)
})
