import type { TemplateOption } from '@/core/store'
import { userConfigSource } from './sources'
import { isUserConfigMirrored, mirrorUserConfig } from './store-mirror'
import type { UserConfig } from './user-config'

/** What was actually loaded from the server. Null and false if the last read failed, or there was none yet. */
let config: UserConfig | null = null
let libraryIsKnown = false

export async function readUserConfig(): Promise<UserConfig | null> {
  config = null
  config = await userConfigSource('readUserConfig')()
  return config
}

/** Returns an empty list if the read fails; the store then keeps its current library. */
export async function readTemplateLibrary(): Promise<TemplateOption[]> {
  libraryIsKnown = false
  const result = await userConfigSource('loadMyTemplates')()
  libraryIsKnown = result.ok
  return result.ok ? result.data : []
}

export const latestUserConfig = () => config
export const isTemplateLibraryKnown = () => libraryIsKnown

/**
 * Call this before replacing a whole list on the server, such as the template library or the favourite notes. It
 * retries earlier failed reads. If it returns false, the store may hold an incomplete list, so don't write.
 */
export async function ensureServerListsKnown(): Promise<boolean> {
  if (config && libraryIsKnown && isUserConfigMirrored()) return true
  try {
    if (!libraryIsKnown) await readTemplateLibrary()
    const known = config ?? (await readUserConfig())
    if (!known || !libraryIsKnown) return false
    mirrorUserConfig(known, libraryIsKnown)
    return isUserConfigMirrored()
  } catch (error) {
    console.error("The user's configuration could not be read:", error)
    return false
  }
}
