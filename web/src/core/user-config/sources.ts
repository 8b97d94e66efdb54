import type { TemplateOption } from '@/core/store'
import type { UserConfig } from './user-config'

/** Where the configuration comes from. `wireFeatures` supplies it. */
interface UserConfigSources {
  /** Null when the service refuses. */
  readUserConfig: () => Promise<UserConfig | null>
  /** Reads the doctor's template library into the store. */
  loadMyTemplates: () => Promise<{ ok: true; data: TemplateOption[] } | { ok: false; message: string }>
  /** The list of all templates, to be at hand before the template pages open. */
  allTemplatesQuery: { queryKey: readonly string[]; queryFn: () => Promise<unknown> }
  /** Tells when another window changed the letterhead. */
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
