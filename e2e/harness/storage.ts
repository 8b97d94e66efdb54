import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'

/** Everything that the page's origin has stored, as text: local and session storage, and every IndexedDB database. */
export const pageStorage = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const resultOf = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.addEventListener('success', () => resolve(request.result))
        request.addEventListener('error', () => reject(request.error))
      })
    const held: unknown[] = [Object.entries(localStorage), Object.entries(sessionStorage)]
    for (const { name } of await indexedDB.databases()) {
      const database = await resultOf(indexedDB.open(name!))
      for (const store of database.objectStoreNames)
        held.push(name, store, await resultOf(database.transaction(store).objectStore(store).getAll()))
      database.close()
    }
    return JSON.stringify(held)
  })

/** The host's settings and logs, as text. */
export const hostFiles = (userData: string): string =>
  readdirSync(userData)
    .filter((name) => /\.(json|log)$/.test(name))
    .map((name) => readFileSync(join(userData, name), 'utf8'))
    .join('\n')
