/*
 * Holds the limits, texts and grouping shared by the memory dialog's components, as constants and
 * pure functions without requests or state.
 */
import { GENERIC_ERROR } from '@/core/app-constants'
import type { MemoryApiError, MemoryCategory, MemoryLine } from './memory-api'

/** The maximum number of profile lines in total, and of lines per template. */
export const MEMORY_CAPS = { profile: 30, template: 10 } as const
/**
 * Applies to the normalized text. The 'invalid_line' text below spells the number out, so change
 * both together.
 */
export const MAX_STATEMENT_LENGTH = 300

export const normalizeMemoryText = (text: string) => text.trim().replace(/\s+/g, ' ')

export const capText = (category: MemoryCategory) =>
  category === 'profile'
    ? `Limit reached (${MEMORY_CAPS.profile} profile memories)`
    : `Limit reached (${MEMORY_CAPS.template} per template)`

const ERROR_TEXTS = new Map([
  ['duplicate', 'A very similar memory already exists.'],
  ['previously_removed', 'You removed a memory very like this one before, so it was not added.'],
  ['line_not_current', 'This memory changed elsewhere. Reload to see the latest.'],
  ['not_found', 'This memory no longer exists.'],
  ['invalid_line', 'Memory must be 1 to 300 characters.'],
  ['network_error', GENERIC_ERROR],
  ['unknown', GENERIC_ERROR],
])

export function memoryErrorText(error: MemoryApiError | null | undefined, category: MemoryCategory): string {
  if (error?.code === 'cap_reached') return capText(category)
  // A code without an entry shows the service's own message; `||` makes an empty message fall back
  // to the generic text as well.
  return ERROR_TEXTS.get(error?.code ?? '') ?? (error?.message || GENERIC_ERROR)
}

export interface MemoryScopeGroup {
  scopeId: string
  /** Null when the template was deleted. */
  scopeName: string | null
  lines: MemoryLine[]
}

function compareScopeGroups({ scopeName: a }: MemoryScopeGroup, { scopeName: b }: MemoryScopeGroup): number {
  // Nulls sort last: a named group against a null one gives 0 - 1 = -1. Two nulls give 0 and keep
  // their order.
  return a !== null && b !== null ? a.localeCompare(b) : Number(a === null) - Number(b === null)
}

export function groupMemoryLines(lines: MemoryLine[]) {
  const groups = new Map<string, MemoryScopeGroup>()
  for (const line of lines) {
    const scopeId = line.template_id
    // A template line without a template id ends up in neither result.
    if (line.category !== 'template' || !scopeId) continue
    // The group takes its name from the first line seen for the template.
    const group = groups.get(scopeId) ?? { scopeId, scopeName: line.template_name ?? null, lines: [] }
    group.lines.push(line)
    groups.set(scopeId, group)
  }
  return {
    profile: lines.filter(({ category }) => category === 'profile'),
    template: [...groups.values()].sort(compareScopeGroups),
  }
}
