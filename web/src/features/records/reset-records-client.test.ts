/*
 * Runs resetRecordsClient against an in-memory IndexedDB, first with no database and then with the
 * records of two workspaces. The order matters, since the first check needs a browser that has
 * never opened the cache.
 */
import 'fake-indexeddb/auto'
import { expect, it } from 'vitest'
import { resetRecordsClient } from './reset-records-client'

/**
 * Rows in these stores carry a documentID but no workspace, so what belongs to a workspace can be
 * told only through its records.
 */
const DETAILS = ['record_meta', 'smart_reports', 'tags']

function openCache(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open('nalvo-medical-records', 13)
    request.onupgradeneeded = () => {
      const { result } = request
      const records = result.createObjectStore('records', { keyPath: 'documentID' })
      records.createIndex('by-bid-oid', ['bid', 'oid'])
      result.createObjectStore('cases', { keyPath: 'caseID' }).createIndex('by-bid-oid', ['bid', 'oid'])
      for (const name of DETAILS) result.createObjectStore(name, { keyPath: 'documentID' })
    }
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error!))
  })
}

/**
 * A failed request never settles, so the test would end by timing out.
 */
const done = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve) => request.addEventListener('success', () => resolve(request.result)))

it('removes one workspace’s records and what belongs to them, and creates no database', async () => {
  await resetRecordsClient('w1')
  expect(await indexedDB.databases()).toEqual([])

  const cache = await openCache()
  const write = cache.transaction(['records', 'cases', ...DETAILS], 'readwrite')
  // All rows share the same oid, so only bid separates the workspaces: a and b must go, c must
  // stay.
  for (const [documentID, bid] of [
    ['a', 'w1'],
    ['b', 'w1'],
    ['c', 'w2'],
  ]) {
    write.objectStore('records').put({ documentID, bid, oid: 'p1' })
    write.objectStore('cases').put({ caseID: documentID, bid, oid: 'p1' })
    for (const name of DETAILS) write.objectStore(name).put({ documentID })
  }
  // Waits for the commit, so that the reset finds the rows in place.
  await new Promise((resolve) => write.addEventListener('complete', resolve))
  sessionStorage.setItem('mr-vital-trend-cache', '{}')

  // The connection in cache is still open here, so the reset has to work beside another user of
  // the database.
  await resetRecordsClient('w1')
  const read = cache.transaction(['records', 'cases', ...DETAILS])
  for (const name of ['records', 'cases', ...DETAILS])
    expect(await done(read.objectStore(name).getAllKeys()), name).toEqual(['c'])
  expect(sessionStorage.getItem('mr-vital-trend-cache')).toBeNull()
})
