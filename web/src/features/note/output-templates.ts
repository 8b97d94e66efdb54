import type { NamedOption } from '@/core/store'
import { DEFAULT_TEMPLATES } from '@/core/user-config'

/** What a session's notes are made of: its own templates, else the doctor's, else the one that everybody has. */
export function effectiveOutputTemplates(
  sessionTemplates?: readonly NamedOption[],
  preferredTemplates?: readonly NamedOption[],
): readonly NamedOption[] {
  return [sessionTemplates, preferredTemplates].find((list) => list?.length) ?? [DEFAULT_TEMPLATES[0]]
}
