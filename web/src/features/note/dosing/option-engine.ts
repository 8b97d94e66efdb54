/** A dropdown shows its groups in order. A lone group has no label. */
export interface OptionGroup {
  label: string | null
  options: readonly string[]
}

export interface CatalogueEntry {
  /** What the cell stores. */
  label: string
  family: string
  aliases: readonly string[]
}

export interface RuleResult {
  /** Best first. */
  labels: string[]
  /** False when the labels are the possible readings of an ambiguous number. */
  complete: boolean
}

export interface OptionEngineSpec {
  /** Their order breaks ties between equal matches. */
  entries: readonly CatalogueEntry[]
  familyOrder: readonly string[]
  familyLabel: Readonly<Record<string, string>>
  /** Turns numeric shorthand into labels. Receives the normalised query. */
  rules?: (query: string) => RuleResult | undefined
  /** The family of a label that the rules made. */
  inferFamily?: (label: string) => string
  rewriteQuery?: (query: string) => string
  defaults: readonly string[]
  maxResults?: number
  maxQuery?: number
}

export interface OptionEngine {
  suggest: (text: string) => OptionGroup[]
  /** The canonical label when the text identifies one, else the trimmed text. */
  normalize: (text: string) => string
  defaultOptions: string[]
  entries: readonly CatalogueEntry[]
}

const CACHE_LIMIT = 64

/** A family's entries, from its labels and their comma-separated aliases. */
export function entriesOf(family: string, aliasesByLabel: Record<string, string>): CatalogueEntry[] {
  return Object.entries(aliasesByLabel).map(([label, aliases]) => ({
    label,
    family,
    aliases: aliases.split(', '),
  }))
}

/** Drops the labels that are out of range; no result when none is left. */
export function ruleResult(complete: boolean, ...labels: (string | undefined)[]): RuleResult | undefined {
  const existing = labels.filter((label) => label !== undefined)
  return existing.length ? { labels: existing, complete } : undefined
}

const squashText = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')

const slotPattern = /^[01](-[01]){1,3}$/
/**
 * Two numbers with only a sign, a space or "to" between them, a number that starts with its decimal point, or a rate such
 * as "3/day", which isn't "every 3 days".
 */
const compoundNumber = /\d(\W+|\s*to\s*)\d|(?<!\d)\.\d|\d ?\/ ?[a-z]/i
const meaningfulSign = /[^a-z0-9\s\-./(),]/i

/**
 * Squashing must not change a dose: "1.5 ml" and "1-5 ml" are not "15 ml", and "<5 ml" is not "5 ml". Fraction glyphs
 * and other scripts would be dropped too.
 */
const isSquashable = (text: string) =>
  slotPattern.test(text) || !(compoundNumber.test(text) || meaningfulSign.test(text))

/** A string normalised for comparison. */
interface Form {
  text: string
  squashed: boolean
}

interface Candidate {
  label: string
  family: string
  tier: number
  order: number
}

export function createOptionEngine(spec: OptionEngineSpec): OptionEngine {
  const { entries, familyOrder, maxResults = 12, maxQuery = 32 } = spec
  const normalise = (text: string) => {
    const plain = text.trim().toLowerCase().replace(/\s+/g, ' ')
    return spec.rewriteQuery?.(plain) ?? plain
  }
  const formOf = (text: string): Form =>
    isSquashable(text)
      ? { text: squashText(text), squashed: true }
      : { text: normalise(text), squashed: false }

  const exact = new Map<string, string>()
  const squashed = new Map<string, string>()
  const indexed = entries.map(({ label, family, aliases }) => {
    for (const text of [label, ...aliases]) {
      if (!exact.has(normalise(text))) exact.set(normalise(text), label)
      if (isSquashable(text) && !squashed.has(squashText(text))) squashed.set(squashText(text), label)
    }
    const tokens = normalise(label).split(/[\s\-()/]+/)
    return { label, family, tokens, labelForms: [formOf(label)], aliasForms: aliases.map(formOf) }
  })

  function catalogueMatches(query: string): Candidate[] {
    const squashedQuery = isSquashable(query) ? squashText(query) : ''
    const some = (forms: Form[], test: (text: string, wanted: string) => boolean) =>
      forms.some((form) =>
        form.squashed ? !!squashedQuery && test(form.text, squashedQuery) : test(form.text, query),
      )
    return indexed.flatMap(({ label, family, tokens, labelForms, aliasForms }, order) => {
      const forms = [...labelForms, ...aliasForms]
      const tier = [
        some(forms, (text, wanted) => text === wanted),
        some(labelForms, (text, wanted) => text.startsWith(wanted)),
        some(aliasForms, (text, wanted) => text.startsWith(wanted)),
        tokens.some((token) => token.startsWith(query)),
        some(forms, (text, wanted) => text.includes(wanted)),
      ].indexOf(true)
      return tier < 0 ? [] : { label, family, tier, order }
    })
  }

  function rankedCandidates(query: string): Candidate[] {
    const candidates = catalogueMatches(query)
    const ruled = spec.rules?.(query)
    ruled?.labels.forEach((written, position) => {
      const label = exact.get(normalise(written)) ?? written
      const tier = ruled.complete ? 0 : 1
      const known = candidates.find((candidate) => candidate.label === label)
      if (known) known.tier = Math.min(known.tier, tier)
      else candidates.push({ label, family: familyOf(label), tier, order: entries.length + position })
    })
    return candidates.sort((a, b) => a.tier - b.tier || a.order - b.order).slice(0, maxResults)
  }

  const familyOf = (label: string) =>
    entries.find((entry) => entry.label === label)?.family ?? spec.inferFamily?.(label) ?? familyOrder[0]!

  function grouped(candidates: Candidate[]): OptionGroup[] {
    const groups = familyOrder
      .map((family) => ({
        label: spec.familyLabel[family] ?? family,
        options: candidates.filter((candidate) => candidate.family === family).map(({ label }) => label),
      }))
      .filter(({ options }) => options.length)
    return groups.length === 1 ? [{ ...groups[0]!, label: null }] : groups
  }

  const defaultGroups = [{ label: null, options: spec.defaults }]
  const cache = new Map<string, OptionGroup[]>()

  return {
    defaultOptions: [...spec.defaults],
    entries,
    suggest(text) {
      const query = normalise(text)
      if (!query || query.length > maxQuery) return defaultGroups
      const cached = cache.get(query)
      if (cached) return cached
      const groups = grouped(rankedCandidates(query))
      if (cache.size >= CACHE_LIMIT) cache.clear()
      cache.set(query, groups)
      return groups
    },
    normalize(text) {
      const trimmed = text.trim()
      if (!trimmed || trimmed.length > maxQuery) return trimmed
      const query = normalise(trimmed)
      const known = exact.get(query) ?? (isSquashable(query) ? squashed.get(squashText(query)) : undefined)
      if (known) return known
      const ruled = spec.rules?.(query)
      return ruled?.complete ? ruled.labels[0]! : trimmed
    },
  }
}
