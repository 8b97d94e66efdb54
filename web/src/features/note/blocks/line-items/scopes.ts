/** The categories that a section of grouped line items offers. */
export interface LineItemScope {
  scope: string
  displayName: string
  /** In display order. */
  categories: readonly string[]
  /** The categories that an empty section starts with. Defaults to all. */
  defaultCategories?: readonly string[]
  titlePattern: RegExp
}

const allergiesScope: LineItemScope = {
  scope: 'allergies',
  displayName: 'Allergies',
  categories: ['drug_allergy', 'other_allergy'],
  titlePattern: /allerg/i,
}

export const medicalHistoryScope: LineItemScope = {
  scope: 'medical_history',
  displayName: 'Medical History',
  categories: [
    'condition',
    'family_history',
    'travel_history',
    'lifestyle_habit',
    'other_medical_history',
    'drug_allergy',
    'other_allergy',
    'past_procedure',
  ],
  defaultCategories: ['condition'],
  titlePattern: /history/i,
}

// The narrower scope first: the medical history also accepts allergies
const scopes = [allergiesScope, medicalHistoryScope]

export function scopeOf(key: string): LineItemScope | undefined {
  return scopes.find(({ scope }) => scope === key)
}

export function scopeOfCategories(keys: readonly string[]): string {
  if (!keys.length) return ''
  return scopes.find(({ categories }) => keys.every((key) => categories.includes(key)))?.scope ?? ''
}

export function scopeOfTitle(title: string): string {
  return scopes.find(({ titlePattern }) => titlePattern.test(title))?.scope ?? ''
}

const categoryRules = [
  [/(drug|medic).*allerg|allerg.*(drug|medic)/, 'drug_allergy'],
  [/allerg/, 'other_allergy'],
  [/famil/, 'family_history'],
  [/travel/, 'travel_history'],
  [/habit|lifestyle|social/, 'lifestyle_habit'],
  [/procedure|surg/, 'past_procedure'],
  [/other/, 'other_medical_history'],
] as const

/** Maps a history row's category text to a category key. */
export function medicalHistoryCategoryOf(text: string): string {
  const key = text
    .trim()
    .toLowerCase()
    .replace(/[^a-z]+/g, '_')
  if (medicalHistoryScope.categories.includes(key)) return key
  return categoryRules.find(([pattern]) => pattern.test(key))?.[1] ?? 'condition'
}
