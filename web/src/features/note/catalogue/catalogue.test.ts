/*
 * Tests the catalogue searches and the drug details loader against a fake transport. It records
 * each request in `requests` and answers with what `respond` gives, so a test sets `respond`
 * before it causes a request. The loader tests also replace the timers, because batches wait for a
 * timeout.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { toResponse } from '@/core/http-message'
import { setTransport } from '@/core/request'
import { telemetry } from '@/core/telemetry'
import { searchLabResults, searchMedicines, searchReferralDoctors, suggestFromMemory } from '.'
import { DrugDetailsLoader } from './drug-details'
import { searchDrugsAndLabs, searchLabTests } from './medical-database'

type Answer = [status: number, body: unknown]
let respond: (url: URL, body: string) => Answer | Promise<Answer>
let requests: { url: URL; body: string }[]

beforeEach(() => {
  requests = []
  setTransport({
    async request(address, init) {
      const request = { url: new URL(address), body: typeof init?.body === 'string' ? init.body : '' }
      // Recorded before the answer is awaited, so a request that is never answered still counts.
      requests.push(request)
      return toResponse(...(await respond(request.url, request.body)))
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

describe('searches', () => {
  it('sends the query and adapts the response, skipping malformed entries', async () => {
    respond = () => [200, { drugs: [{ id: 7, name: 'A & B', generic_name: 'Ab' }, null, { id: 8 }] }]
    expect(await searchMedicines('a & b', 'doc')).toEqual([{ id: '7', name: 'A & B', subtitle: 'Ab' }])
    expect(requests[0]!.url.search).toBe(
      '?q=a+%26+b&limit=8&show_custom=true&s_type=drug&flavour=dw&docid=doc',
    )
  })

  it.each<Answer>([
    [0, ''],
    [200, '<html>'],
    [200, { unexpected: true }],
    [503, { message: 'Down' }],
  ])('returns no items for status %i with %j', async (...given) => {
    respond = () => given
    expect(await searchLabResults('hb', undefined)).toEqual([])
  })

  // The first search returns 499 without a report, as `quietAbort` does in `callCatalogue`. The
  // second treats the abort as a failure, with one report and status 500.
  it.each([
    [searchDrugsAndLabs, 499, 0],
    [searchLabTests, 500, 1],
  ])('ends an aborted search at once', async (search, status, reports) => {
    const report = vi.spyOn(telemetry, 'error')
    // This promise never settles, so only the abort can end the search.
    respond = () => new Promise(() => {})
    const controller = new AbortController()
    const result = search({ q: 'a', signal: controller.signal })
    controller.abort()
    expect(await result).toMatchObject({ ok: false, status_code: status })
    expect(report).toHaveBeenCalledTimes(reports)
  })

  it('does not search doctors for one character', async () => {
    // The spaces around the letter do not count as characters.
    expect(await searchReferralDoctors(' a ', undefined)).toEqual([])
    expect(requests).toEqual([])
  })

  it('leaves empty lists out of a memory request', async () => {
    respond = () => [200, { sig: [] }]
    const result = await suggestFromMemory({ conceptType: 'medication', contextIds: [], diagnosisIds: [] })
    expect(requests[0]!.body).toBe('{"concept_type":"medication"}')
    // `sig` arrives as a list and is read as an empty record.
    expect(result).toMatchObject({ data: { sig: {}, medications: [] } })
  })
})

describe('drug details', () => {
  const idsOf = (body: string) => (JSON.parse(body) as { medicine_ids: string[] }).medicine_ids
  let loader: DrugDetailsLoader
  beforeEach(() => {
    vi.useFakeTimers()
    // A new loader for each test, since its caches would otherwise carry answers over.
    loader = new DrugDetailsLoader()
  })

  it('requests each id once, in batches of 50', async () => {
    respond = (_, body) => [200, Object.fromEntries(idsOf(body).map((id) => [id, { id }]))]
    // Ids 0 to 119 are each requested twice, and the 120 different ones make batches of 50, 50 and
    // 20.
    for (let count = 0; count < 240; count++) loader.request(String(count % 120))
    // One batch leaves every 50 ms, so the third goes out at 150 ms.
    await vi.advanceTimersByTimeAsync(150)
    expect(requests.map(({ body }) => idsOf(body).length)).toEqual([50, 50, 20])
    // The version rises once for each batch that brought details, not once for each id.
    expect([loader.get('119'), loader.version()]).toEqual([{ id: '119' }, 3])
  })

  it('retries after a failed batch', async () => {
    // The 503 leaves nothing in the cache and frees the id, so the second request for "a" is sent
    // again.
    for (const given of [
      [503, {}],
      [200, { a: { id: 'a' } }],
    ] satisfies Answer[]) {
      respond = () => given
      loader.request('a')
      await vi.advanceTimersByTimeAsync(50)
    }
    expect(loader.get('a')).toEqual({ id: 'a' })
  })

  it('searches by name when the id has no details', async () => {
    // The key is "paracetamol 500". Ibuprofen does not match it, but "paracetamol 500 mg" starts
    // with it.
    const drugs = [{ name: 'Ibuprofen' }, { name: 'Paracetamol 500 mg' }]
    respond = (url) => [200, url.pathname.endsWith('drug-details') ? {} : { drugs }]
    loader.request('gone', 'Tab Paracetamol 500')
    await vi.advanceTimersByTimeAsync(50)
    // The match is stored under the name, not the id, so `get` without a name returns null.
    expect([loader.get('gone', 'paracetamol-500'), loader.get('gone')]).toEqual([drugs[1], null])
  })

  it('runs at most three name searches at a time', async () => {
    respond = () => new Promise((resolve) => setTimeout(resolve, 10, [200, { drugs: [] }]))
    // The second "a" is ignored, which leaves five names. Without an id they skip the batch
    // window: three start at once, and the other two when those are answered after 10 ms.
    for (const name of 'aabcde') loader.request('', name)
    await vi.advanceTimersByTimeAsync(5)
    expect(requests).toHaveLength(3)
    await vi.advanceTimersByTimeAsync(20)
    expect(requests).toHaveLength(5)
  })
})
