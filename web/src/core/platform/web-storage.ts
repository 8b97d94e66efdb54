import { hostMember } from './bridge'

export interface WebStorageArea {
  get(key: string): string | null
  set(key: string, value: string): void
  remove(key: string): void
  clear(): void
}

/** Other embedding hosts mirror local storage. */
const local: WebStorageArea = {
  get: (key) => window.localStorage.getItem(key),
  set(key, value) {
    window.localStorage.setItem(key, value)
    hostMember('storageApi', 'set')?.(key, value)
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
  set: (key, value) => window.sessionStorage.setItem(key, value),
  remove: (key) => window.sessionStorage.removeItem(key),
  clear: () => window.sessionStorage.clear(),
}

export const storage = { local, session }
