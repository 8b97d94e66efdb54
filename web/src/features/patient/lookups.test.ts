/*
 * Exercises the patient lookups through the feature's index against a stubbed global fetch, so
 * that the hooks, the store and the directory client run for real. Sign-out, the forbidden handler
 * and the token refresh are mocked. A test sets what fetch answers, makes a lookup, then checks
 * the result, the store or the requests sent. The host config and the store outlive a single test,
 * so the setup puts back the old token, workspace w1 and an empty patient map each time.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { setHostConfig } from '@/core/hosts'
import { handleAuthDead, refreshUserToken } from '@/core/request'
import { useAppStore } from '@/core/store'
import {
  fetchPatientProfile,
  fetchPatientsBulk,
  usePatientByOid,
  usePatientProfile,
  withPatientDirectory,
} from '.'

vi.mock('@/core/request', async (original) => ({
  ...(await original<object>()),
  handleAuthDead: vi.fn(),
  handleForbidden: vi.fn(),
  refreshUserToken: vi.fn(),
}))

const fetch = vi.fn<(url: string, init: RequestInit) => Promise<Response>>()
const getPatient = () => withPatientDirectory('w1', ({ patients }) => patients.get('1'), 'test')

beforeEach(() => {
  vi.resetAllMocks()
  vi.stubGlobal('fetch', fetch)
  setHostConfig({ auth_token: 'old' })
  useAppStore.setState({ workspaceID: 'w1', patientsByOid: {} })
})
afterEach(() => vi.unstubAllGlobals())

it('retries a call once with the refreshed token', async () => {
  // The comma expression stores the new token before the refresh reports success, because the
  // retry reads the current token again.
  vi.mocked(refreshUserToken).mockImplementation(async () => (setHostConfig({ auth_token: 'new' }), true))
  // Two requests need two Response objects, since a body can be read only once.
  fetch.mockImplementation(async () => Response.json({}, { status: 401 }))
  await expect(getPatient()).rejects.toMatchObject({ statusCode: 401 })
  const tokens = fetch.mock.calls.map(([, init]) => new Headers(init.headers).get('authorization'))
  expect(tokens).toEqual(['Bearer old', 'Bearer new'])
  // The second 401 comes from the retry inside the catch block, so it goes straight to the caller
  // without another refresh or a sign-out.
  expect(handleAuthDead).not.toHaveBeenCalled()
})

// Each row holds a status and the expected calls of handleAuthDead. The refresh reports failure,
// but only a 401 gets as far as asking for it.
it.each([
  [401, 1],
  [403, 0],
  [500, 0],
])('fails with the original %i, and leaves any sign-out to handleAuthDead', async (status, calls) => {
  vi.mocked(refreshUserToken).mockResolvedValue(false)
  fetch.mockResolvedValue(Response.json({}, { status }))
  await expect(getPatient()).rejects.toMatchObject({ statusCode: status })
  expect(handleAuthDead).toHaveBeenCalledTimes(calls)
})

it('loads a patient once for all callers, even when the first has unmounted', async () => {
  fetch.mockResolvedValue(Response.json({ fn: 'Ravi', ln: 'Sample', gen: 'M', username: 'SC1' }))
  const first = renderHook(() => usePatientByOid('1'))
  const second = renderHook(() => usePatientByOid('1'))
  // The request is shared per oid and belongs to no hook, so it goes on after this unmount and
  // reaches the second hook through the store.
  first.unmount()
  await waitFor(() => expect(second.result.current).toMatchObject({ username: 'Ravi Sample', uhid: 'SC1' }))
  expect(fetch).toHaveBeenCalledOnce()
  second.unmount()
})

it.each([
  [{ fln: 'Ravi Sample' }, 'Ravi Sample'],
  [{ fln: '' }, 'SC1'],
])('renames a stored patient as in the profile %j: %s', async (profile, name) => {
  // An empty fln gives an empty display name, which readPatient refuses to store, so the second
  // row keeps "SC1".
  useAppStore.getState().setPatientByOid('1', { oid: '1', username: 'SC1', age: 0, biologicalSex: '' })
  fetch.mockResolvedValue(Response.json(profile))
  await fetchPatientProfile('1')
  expect(useAppStore.getState().patientsByOid['1']?.username).toBe(name)
})

it('tries again to read a profile, without which the linked records would be missing', async () => {
  vi.useFakeTimers()
  fetch.mockResolvedValueOnce(Response.json({}, { status: 503 }))
  fetch.mockResolvedValueOnce(Response.json({ extras: { link: ['2'] } }))
  const { result, unmount } = renderHook(() => usePatientProfile('1'))
  // The first retry is due after 3 seconds, well within these 10, and its success ends the
  // retries.
  await act(() => vi.advanceTimersByTimeAsync(10_000))
  expect(result.current?.linkedPatientIds).toEqual(['2'])
  unmount()
  vi.useRealTimers()
})

it('reads a numeric id as text, and leaves an unknown sex empty', async () => {
  // The null entry has to be dropped: toMatchObject also compares array lengths, so exactly one
  // patient may remain.
  fetch.mockResolvedValue(Response.json([null, { oid: 7, fln: 'Ravi', mobile: 98 }]))
  const patients = await fetchPatientsBulk(['7'])
  expect(patients).toMatchObject([{ oid: '7', fullName: 'Ravi', mobile: '98', gender: undefined }])
})

it('splits a long bulk lookup, and fails when a part of it fails', async () => {
  fetch.mockImplementation(async (url) => {
    const oids = new URL(url).searchParams.get('oid_list')!.split(',')
    return Response.json(oids.map((oid) => ({ oid })))
  })
  // 450 distinct oids make batches of 200, 200 and 50, hence three requests. The repeated p0 is
  // removed first and must not appear twice.
  const oids = Array.from({ length: 450 }, (_, index) => `p${index}`)
  const patients = await fetchPatientsBulk([...oids, 'p0'])
  expect(patients.map(({ oid }) => oid)).toEqual(oids)
  expect(fetch).toHaveBeenCalledTimes(3)

  // Only the first batch gets this 500; the other two still get the answer set above, yet the
  // whole lookup must reject.
  fetch.mockResolvedValueOnce(Response.json({}, { status: 500 }))
  await expect(fetchPatientsBulk(oids)).rejects.toThrow('Failed to fetch patient info')
})
