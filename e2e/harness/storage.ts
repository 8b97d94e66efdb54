import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { BridgeObjects } from '../../host/bridge/contract.ts'

declare const pageStorageApi: BridgeObjects['pageStorageApi']

/** Everything that the page's origin has stored, as text: local and session storage, and every IndexedDB database. */
export const pageStorage = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const resultOf = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.addEventListener('success', () => resolve(request.result))
        request.addEventListener('error', () => reject(request.error))
      })
    const held: unknown[] = [
      Object.entries(localStorage),
      Object.entries(sessionStorage),
      pageStorageApi.initial,
    ]
    for (const { name } of await indexedDB.databases()) {
      const database = await resultOf(indexedDB.open(name!))
      for (const store of database.objectStoreNames)
        held.push(name, store, await resultOf(database.transaction(store).objectStore(store).getAll()))
      database.close()
    }
    return JSON.stringify(held)
  })

/**
 * The files below a user-data folder that contain any of the texts, as "text in file". LevelDB compresses its files, but
 * leaves the first occurrence of a text readable.
 */
export function tracesIn(userData: string, texts: string[]): string[] {
  const forms = texts.map((text) => {
    const wide = Buffer.from(text, 'utf16le')
    return { text, bytes: [Buffer.from(text), wide, Buffer.from(wide).swap16()] }
  })
  return readdirSync(userData, { recursive: true, encoding: 'utf8' }).flatMap((name) => {
    const path = join(userData, name)
    const content = statSync(path).isFile() ? readFileSync(path) : Buffer.alloc(0)
    // The application's own scripts contain sample texts
    if (/Cache/.test(name) && content.includes('/_next/static/')) return []
    return forms
      .filter(({ bytes }) => bytes.some((form) => content.includes(form)))
      .map(({ text }) => `${text} in ${name}`)
  })
}
