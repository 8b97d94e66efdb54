import { SerialQueue } from '@common/serial-queue.ts'
import { userConfigSource } from './sources'
import { isUserConfigMirrored, mirrorUserConfig } from './store-mirror'
import type { UserConfig } from './user-config'

/** What was last loaded from the server. Null and false until a read succeeds. */
let config: UserConfig | null = null
let libraryIsKnown = false
let latestRead = 0

/** Null if the read fails; what was loaded before then stays. */
export async function readUserConfig(): Promise<UserConfig | null> {
  const read = ++latestRead
  const result = await userConfigSource('readUserConfig')()
  // An earlier read may return later
  if (result && read === latestRead) config = result
  return result
}

/** Reads the library into the store. False if the read fails; the store then keeps its current library. */
export async function readTemplateLibrary(): Promise<boolean> {
  const { ok } = await userConfigSource('loadMyTemplates')()
  libraryIsKnown ||= ok
  return ok
}

export const latestUserConfig = () => config
export const isTemplateLibraryKnown = () => libraryIsKnown

/**
 * Call this before replacing a whole list on the server, such as the template library or the favourite notes. It
 * retries earlier failed reads. If it returns false, the store may hold an incomplete list, so don't write.
 */
export async function ensureServerListsKnown(): Promise<boolean> {
  return (config !== null && libraryIsKnown && isUserConfigMirrored()) || readServerLists()
}

/**
 * Call this just before writing the configuration, and put only the doctor's change on top: another computer or window
 * may have changed the rest. Copies what it read to the store; if it returns false, don't write.
 */
export async function readServerLists(): Promise<boolean> {
  try {
    const [known, hasLibrary] = await Promise.all([readUserConfig(), readTemplateLibrary()])
    if (!known || !hasLibrary) return false
    mirrorUserConfig(known, libraryIsKnown)
    return isUserConfigMirrored()
  } catch (error) {
    console.error("The user's configuration could not be read:", error)
    return false
  }
}

/**
 * Saves of the doctor's defaults go one at a time. Each writes the whole record, and would undo a slow one before it that
 * the server does not hold yet.
 */
export const defaultsSaves = new SerialQueue()
