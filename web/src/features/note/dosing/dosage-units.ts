/**
 * Defines the units of a dosage and writes an amount in them. A unit's words serve to recognise
 * what was typed, while its singular and plural are what gets written. The fractions link the two
 * sides: their patterns find a typed "1/2", and their glyphs are used when an amount is formatted.
 */
export interface DosageUnit {
  singular: string
  plural: string
  maximum: number
  /** Written "1½" and not "1.5". */
  glyphs: boolean
  /** What may be typed after the amount. */
  words: readonly string[]
}

/**
 * The words are split at spaces, so none of them can contain one.
 */
const decimal = (singular: string, maximum: number, words: string, plural = `${singular}s`): DosageUnit => ({
  singular,
  plural,
  maximum,
  glyphs: false,
  words: words.split(' '),
})

const divisible: typeof decimal = (...unit) => ({ ...decimal(...unit), glyphs: true })

/**
 * No word belongs to two units. If one did, an amount typed with it would match both and no longer
 * be clear.
 */
export const DOSAGE_UNITS = {
  tablet: divisible('tablet', 10, 't tab tabs tablet tablets'),
  capsule: divisible('capsule', 10, 'c cap caps capsule capsules'),
  ml: decimal('ml', 500, 'ml mls cc', 'ml'),
  unit: decimal('unit', 500, 'u unit units'),
  iu: decimal('IU', 500, 'iu', 'IU'),
  drop: decimal('drop', 20, 'drop drops gtt gtts'),
  puff: decimal('puff', 10, 'puff puffs inhalation inhalations'),
  respule: divisible('respule', 6, 'respule respules neb nebule nebules'),
  spray: decimal('spray', 6, 'spray sprays'),
  sachet: divisible('sachet', 6, 'sachet sachets satchet satchets pouch pouches'),
  application: decimal('application', 6, 'app application applications'),
  suppository: divisible('suppository', 4, 'supp supps suppository suppositories', 'suppositories'),
  pessary: divisible('pessary', 4, 'pessary pessaries', 'pessaries'),
  patch: divisible('patch', 4, 'patch patches', 'patches'),
  teaspoon: divisible('tea spoon', 6, 'tsp tspn teaspoon teaspoons teaspoonful'),
  tablespoon: divisible('table spoon', 4, 'tbsp tbs tablespoon tablespoons tablespoonful'),
}

/**
 * The lookarounds keep "11/2" from being read as 1½, while "1 1/2" becomes "1 ½".
 */
export const fractions = [
  { glyph: '¼', value: 0.25, typed: /(?<!\d)1 ?\/ ?4(?!\d)/g },
  { glyph: '½', value: 0.5, typed: /(?<!\d)1 ?\/ ?2(?!\d)/g },
  { glyph: '¾', value: 0.75, typed: /(?<!\d)3 ?\/ ?4(?!\d)/g },
]

/** "½ tablet", "2.5 ml"; undefined when the amount is out of the unit's range. */
export function formatUnitAmount(value: number, unit: DosageUnit): string | undefined {
  if (value <= 0 || value > unit.maximum) return undefined
  const whole = Math.floor(value)
  // For 1.5 tablets the rest is 0.5, which gives "1½ tablets". For 0.5 the whole is 0 and is left
  // out: "½ tablet". Without a matching glyph the number stays decimal.
  const fraction = unit.glyphs && fractions.find((part) => part.value === hundredths(value - whole))
  const amount = fraction ? `${whole || ''}${fraction.glyph}` : hundredths(value)
  return `${amount} ${value > 1 ? unit.plural : unit.singular}`
}

const hundredths = (value: number) => Math.round(value * 100) / 100
