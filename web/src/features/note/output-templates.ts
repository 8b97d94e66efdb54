import type { NamedOption } from '@/core/store'
import { DEFAULT_TEMPLATES } from '@/core/user-config'

/** The templates for a session's notes: its own, else the doctor's, else the built-in default. */
export function effectiveOutputTemplates(
  sessionTemplates?: readonly NamedOption[],
  preferredTemplates?: readonly NamedOption[],
): readonly NamedOption[] {
  return [sessionTemplates, preferredTemplates].find((list) => list?.length) ?? [DEFAULT_TEMPLATES[0]]
}
