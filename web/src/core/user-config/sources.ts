import type { TemplateOption } from '@/core/store'
import type { UserConfig } from './user-config'

/** Where the configuration comes from. `wireFeatures` supplies it. */
interface UserConfigSources {
  /** Null if the request fails. */
  readUserConfig: () => Promise<UserConfig | null>
  /** Reads the doctor's template library into the store. */
  loadMyTemplates: () => Promise<{ ok: true; data: TemplateOption[] } | { ok: false; message: string }>
  /** The query for all templates, prefetched before the template pages open. */
  allTemplatesQuery: { queryKey: readonly string[]; queryFn: () => Promise<unknown> }
  /** Subscribes to letterhead changes made in another window. */
  onPrintConfigUpdated: (callback: () => void) => () => void
}

const sources: Partial<UserConfigSources> = {}

export function provideUserConfigSources(part: Partial<UserConfigSources>): void {
  Object.assign(sources, part)
}

export function userConfigSource<Name extends keyof UserConfigSources>(name: Name): UserConfigSources[Name] {
  const source = sources[name]
  if (!source) throw new Error(`No feature has provided "${name}". Supply it in wireFeatures().`)
  return source
}
