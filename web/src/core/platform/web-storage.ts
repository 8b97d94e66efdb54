import type { BridgeObjects } from '@bridge/contract.ts'
import { hostMember } from './bridge'

export interface WebStorageArea {
  get(key: string): string | null
  /** False if the storage is full. That must not break a page that could go on without the value. */
  set(key: string, value: string): boolean
  remove(key: string): void
  clear(): void
}

function write(area: Storage, key: string, value: string): boolean {
  try {
    area.setItem(key, value)
    return true
  } catch {
    return false
  }
}

/** Other embedding hosts mirror local storage. */
const local: WebStorageArea = {
  get: (key) => window.localStorage.getItem(key),
  set(key, value) {
    const isWritten = write(window.localStorage, key, value)
    hostMember('storageApi', 'set')?.(key, value)
    return isWritten
  },
  remove(key) {
    window.localStorage.removeItem(key)
    hostMember('storageApi', 'remove')?.(key)
  },
  clear() {
    window.localStorage.clear()
    hostMember('storageApi', 'clear')?.()
  },
}

/** Lasts as long as the tab. */
const browserSession: WebStorageArea = {
  get: (key) => window.sessionStorage.getItem(key),
  set: (key, value) => write(window.sessionStorage, key, value),
  remove: (key) => window.sessionStorage.removeItem(key),
  clear: () => window.sessionStorage.clear(),
}

/**
 * Lasts as long as the window. The host keeps it through reloads, in memory only. It receives a page's messages in the
 * order they were sent, so the next page reads even what this one changes while it unloads.
 */
export function hostSession({ initial, write: send }: BridgeObjects['pageStorageApi']): WebStorageArea {
  const values = new Map(Object.entries(initial))

  function change(key: string, value: string | null): boolean {
    if (value === null) values.delete(key)
    else values.set(key, value)
    send(key, value)
    return true
  }

  return {
    get: (key) => values.get(key) ?? null,
    set: change,
    remove(key) {
      if (values.has(key)) change(key, null)
    },
    clear: () => Array.from(values.keys()).forEach((key) => change(key, null)),
  }
}

const session = window.pageStorageApi?.write
  ? hostSession(window.pageStorageApi as BridgeObjects['pageStorageApi'])
  : browserSession

export const storage = { local, session }
