import { getStorage } from '@/core/platform'
import { addLocalDataCleaner } from '@/core/request'
import type { AssistantStorage } from '../binding'

/** The app store shares the session storage, and must never find it full. The platform keeps the chats anyway. */
const MAX_CHARACTERS = 1_000_000
/** The stored chats with their sizes, the least recently written first. */
const INDEX_KEY = 'vantri-index'

type Index = [key: string, size: number][]

function readIndex(): Index {
  try {
    return Array.from(new Map(JSON.parse(getStorage().session.get(INDEX_KEY) ?? '[]') as Index))
  } catch {
    return []
  }
}

function write(key: string, text: string | null): void {
  const { session } = getStorage()
  const index = readIndex().filter(([other]) => other !== key)
  const fits = text !== null && text.length <= MAX_CHARACTERS
  if (fits) index.push([key, text.length])
  while (index.reduce((sum, [, size]) => sum + size, 0) > MAX_CHARACTERS) session.remove(index.shift()![0])
  session.set(INDEX_KEY, JSON.stringify(index))
  if (fits) session.set(key, text)
  else session.remove(key)
}

let signOuts = 0
addLocalDataCleaner(() => {
  signOuts++
})

/** Gives each scribe session a chat of its own. */
export function sessionScopedStorage(sessionId: string): AssistantStorage {
  const scoped = (key: string) => `${key}:${sessionId}`
  const signOutsBefore = signOuts
  return {
    getItem: (key) => getStorage().session.get(scoped(key)),
    // Signing out clears the storage; the chat's last write must not put it back for the next doctor
    setItem: (key, text) => signOuts === signOutsBefore && write(scoped(key), text),
    removeItem: (key) => write(scoped(key), null),
  }
}

/** Otherwise the page would resume a chat whose id is gone. */
export function removeStoredChat(sessionId: string): void {
  for (const [key] of readIndex()) if (key.endsWith(`:${sessionId}`)) write(key, null)
}
