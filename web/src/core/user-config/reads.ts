import type { TemplateOption } from '@/core/store'
import { userConfigSource } from './sources'
import { isUserConfigMirrored, mirrorUserConfig } from './store-mirror'
import type { UserConfig } from './user-config'

/** What the page really has from the server. Null and false: the last read failed, or there was none. */
let config: UserConfig | null = null
let libraryIsKnown = false

export async function readUserConfig(): Promise<UserConfig | null> {
  config = null
  config = await userConfigSource('readUserConfig')()
  return config
}

/** An empty list when it can't be read; the store then keeps the library that it has. */
export async function readTemplateLibrary(): Promise<TemplateOption[]> {
  libraryIsKnown = false
  const answer = await userConfigSource('loadMyTemplates')()
  libraryIsKnown = answer.ok
  return answer.ok ? answer.data : []
}

export const latestUserConfig = () => config
export const isTemplateLibraryKnown = () => libraryIsKnown

/**
 * For writers that replace a whole list at the server, such as the template library or the favourite notes: reads
 * again what could not be read before. False means that the store may hold half a list, so nothing must be written.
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
