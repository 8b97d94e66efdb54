/*
 * Tests the patient directory client against a stubbed `fetch` and an in-memory IndexedDB,
 * covering requests, error mapping, the local mirror and validation. The tests get their client
 * from one helper, which also records the requested URLs. A new database before each test and a
 * reset of the shared instance afterwards keep state from leaking between them.
 */
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { SdkConfig } from './config'
import { getPatientDirectory, PatientDirectorySDK } from './sdk'

/**
 * `respond` plays the server and sees the parsed URL. `config` is spread last, so a test can
 * override the defaults. `paths` cuts off everything up to the patient path, which keeps the base
 * URL out of the expectations.
 */
function open(respond: (url: URL) => Response | Promise<Response>, config: Partial<SdkConfig> = {}) {
  const fetch = vi.fn(async (url: string, _init: RequestInit) => respond(new URL(url)))
  vi.stubGlobal('fetch', fetch)
  const directory = getPatientDirectory({ workspaceId: 'w1', accessToken: 'token', ...config })
  const paths = () => fetch.mock.calls.map(([url]) => url.split('/profiles/v1/patient')[1])
  return { directory, fetch, paths }
}

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  // Without `Worker` the sync has to run in the test's own thread, where the stubbed `fetch`
  // applies.
  vi.stubGlobal('Worker', undefined)
})
afterEach(() => {
  PatientDirectorySDK.resetInstance()
  vi.unstubAllGlobals()
})

describe('requests', () => {
  it('sends the token and client id, and encodes ids in paths', async () => {
    const { directory, fetch, paths } = open(() => Response.json({}))
    // The slashes and the first question mark belong to the id and must be encoded, while the
    // trailing `?flatten=true` has to survive as a query.
    await directory.patients.get('a/../b?x?flatten=true')
    await directory.patients.getByUsername('SC 1#2')
    await directory.searchPatientByPrefix('ra vi', 20, 'gen,dob', true)
    // Encoding leaves dots alone, and URL parsing would resolve `..` to the parent path. The id is
    // refused before any request, as the three recorded paths show.
    await expect(directory.patients.delete('..')).rejects.toMatchObject({ statusCode: 400 })
    expect(paths()).toEqual([
      '/a%2F..%2Fb%3Fx?flatten=true',
      '/SC%201%232/username',
      '/search?prefix=ra+vi&limit=20&select=gen%2Cdob',
    ])
    const headers = new Headers(fetch.mock.calls[0]![1].headers)
    expect([headers.get('authorization'), headers.get('client-id')]).toEqual([
      'Bearer token',
      'pt-directory-sdk',
    ])
  })

  // The bodies cover the places a message can come from: `error` as text, `detail`,
  // `error.message`, and the default when there is none. Status 402 has no class of its own and
  // gives the base error.
  it.each([
    [401, { error: 'Expired' }, 'PatientDirectoryAuthError', 'Expired'],
    [402, { detail: 'Pay' }, 'PatientDirectoryError', 'Pay'],
    [409, { error: { message: 'Taken' } }, 'PatientDirectoryConflictError', 'Taken'],
    [503, {}, 'PatientDirectoryServerError', 'API request failed'],
  ])('maps status %i to its error', async (status, body, name, message) => {
    const { directory } = open(() => Response.json(body, { status }))
    await expect(directory.patients.get('1')).rejects.toMatchObject({ name, message, statusCode: status })
  })

  // The cases are a rejected fetch, a successful response that is not JSON, and a request that
  // never settles, which the 20 ms time-out ends.
  it.each([
    ['PatientDirectoryNetworkError', () => Promise.reject(new TypeError('Failed to fetch'))],
    ['PatientDirectoryNetworkError', () => new Response('<html>Log in to the Wi-Fi</html>')],
    ['PatientDirectoryTimeoutError', () => new Promise<Response>(() => {})],
  ])('fails with %s when no response comes', async (name, respond) => {
    const { directory } = open(respond, { timeout: 20 })
    await expect(directory.patients.get('1')).rejects.toMatchObject({ name })
  })

  it('creates a patient even when the mirror is closed', async () => {
    const { directory } = open(() => Response.json({ oid: '7' }))
    await expect(directory.createPatient({ fln: 'Ravi' })).resolves.toEqual({ oid: '7' })
  })
})

describe('the local mirror', () => {
  // The first three patients carry 98 at the start of the name, the mobile and the username in
  // turn. A search for 98 must find the last two but not the name. The email is there to prove
  // that unselected fields are dropped.
  const patients = Array.from({ length: 2500 }, (_, index) => ({
    oid: `p${index}`,
    fln: index === 0 ? '98 Degrees' : `Name ${index}`,
    mobile: index === 1 ? '9812345' : '700',
    username: index === 2 ? '98-A' : 'U',
    email: 'not mirrored',
  }))
  const service = (url: URL) => {
    // A request without `page` gives `Number(null)`, which is 0, and so gets the answer to a
    // create.
    const page = Number(url.searchParams.get('page'))
    return Response.json(page ? { data: patients.slice((page - 1) * 1000, page * 1000) } : { oid: 'new' })
  }

  it('serves searches once it has loaded every page', async () => {
    const { directory, paths } = open(service, { extraMinifiedPatientFields: ['gen', 'dob', 'is_age'] })
    await expect(directory.searchPatientByPrefix('98')).rejects.toThrow('still syncing')

    const progress: number[] = []
    await directory.startLocalSync({ onProgress: (step) => progress.push(step.progress) })

    // Progress is a running total of patients: pages of 1000, 1000 and 500, then a final report
    // that repeats 2500.
    expect(progress).toEqual([1000, 2000, 2500, 2500])
    expect(await directory.searchPatientByPrefix('98')).toEqual([
      { oid: 'p1', fln: 'Name 1', mobile: '9812345', username: 'U', wid: 'w1', ps: 'P' },
      expect.objectContaining({ oid: 'p2' }),
    ])
    expect(await directory.searchPatientByPrefix('NAME', 3)).toHaveLength(3)
    // The three page loads are the only requests, so the searches were answered locally. `is_age`
    // is configured but is not sent in `select`.
    expect(paths()).toEqual([1, 2, 3].map((page) => `/minified?page=${page}&limit=1000&select=gen%2Cdob`))
  })

  it('applies creates and updates', async () => {
    // Page requests have a query and get no patients, so the mirror starts empty. Creates and
    // updates have none and get the id `new`.
    const { directory } = open((url) => (url.search ? Response.json({}) : service(url)))
    await directory.initializeLocalSearch()
    await directory.createPatient({ fn: 'Zoya', ln: 'Sample', mobile: '1' })
    await directory.updatePatient({ id: 'new', data: { fln: 'Zoya Demo', mobile: '2' } })
    // One match means that the update changed the created record instead of adding a second.
    expect(await directory.searchPatientByPrefix('zo')).toMatchObject([{ fln: 'Zoya Demo', mobile: '2' }])
  })

  it('reports a failed load once and stays unsynced', async () => {
    const { directory } = open(() => Response.json({ error: 'Down' }, { status: 500 }))
    const onError = vi.fn()
    await expect(directory.startLocalSync({ onError })).rejects.toThrow('Down')
    // The callback fires once, although the promise rejects as well.
    expect(onError.mock.calls).toEqual([['Down']])
    expect(directory.isSyncComplete()).toBe(false)
  })
})

it('checks only the given fields of a partial patient', () => {
  const { utils } = open(() => Response.json({})).directory
  // The cast gets an invalid gender past the type checker. The date has the right format but does
  // not exist, and the mobile is one digit short. The missing names are not reported because the
  // partial flag is set.
  expect(
    utils.validatePatientData({ gen: 'X' as 'M', mobile: '12345', dob: '2020-02-30' }, true).errors,
  ).toEqual([
    'gen must be M, F, or O',
    'dob must be a valid date',
    'mobile must be 6-15 digits without country code',
  ])
  // Without the flag, missing required fields are errors too.
  expect(utils.validatePatientData({}).errors).toHaveLength(5)
})
