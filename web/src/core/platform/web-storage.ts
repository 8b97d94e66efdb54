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
const session: WebStorageArea = {
  get: (key) => window.sessionStorage.getItem(key),
  set: (key, value) => write(window.sessionStorage, key, value),
  remove: (key) => window.sessionStorage.removeItem(key),
  clear: () => window.sessionStorage.clear(),
}

export const storage = { local, session }
