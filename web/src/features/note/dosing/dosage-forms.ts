/*
 * Holds what can be offered and understood for each dosage form, and recognises the form in a
 * medicine's text. The table supplies the labels, aliases and units from which the dosage engines
 * are built, and its key order is also their order of families. The patterns have an order of
 * their own, because one text can match several of them. A new form therefore needs an entry in
 * the table and, to be found by dosageFormOf, a pattern at the right place.
 */
import { DOSAGE_UNITS, type DosageUnit } from './dosage-units'

/**
 * The units and bareMaximum decide what happens to a number without a word. For a tablet, "3" is
 * clear and becomes "3 tablets", but "5" is above the bareMaximum of 4. Without a bareMaximum only
 * the unit's own maximum limits the number, such as 10 for puffs. An injection has three units, so
 * "10" is never clear there, whatever its size.
 */
export interface DosageFormSpec {
  /**
   * Shown above the form's suggestions when several families are offered, as in "Tablet: ½ tablet,
   * 1½ tablets".
   */
  heading: string
  /** What a bare number can mean. Only a lone unit is written; several are offered. */
  units: readonly DosageUnit[]
  /** A larger bare number may be the strength: "5" for amlodipine means 5 mg, not 5 tablets. It stays as typed. */
  bareMaximum?: number
  /**
   * Offered in this order while nothing is typed. Each default in the table is also a key of the
   * same form's aliases, so it is a label that the engine knows.
   */
  defaults: readonly string[]
  /** Each label with its comma-separated aliases. */
  aliases: Record<string, string>
}

/**
 * Shared by two forms that differ only in their units: with a single unit "1" becomes "1 drop",
 * with two it stays as typed. The spread copies only the top level, so both forms refer to the
 * same defaults and aliases, and a change here reaches both.
 */
const drops = {
  heading: 'Drops',
  defaults: ['1 drop', '2 drops'],
  aliases: {
    '1 drop': '1drop, one drop, drop, 1 gtt, gtt',
    '2 drops': '2drops, two drops, 2 gtt',
    '3 drops': '3drops, three drops',
    '4 drops': '4drops',
    '5 drops': '5drops',
  },
}

/** In display order. */
export const DOSAGE_FORMS = {
  tablet: {
    heading: 'Tablet',
    units: [DOSAGE_UNITS.tablet],
    bareMaximum: 4,
    defaults: ['½ tablet', '1 tablet', '1½ tablets', '2 tablets'],
    aliases: {
      '½ tablet': 'half tablet, half tab, ½ tab, 0.5 tablet',
      '1 tablet': '1 tab, one tablet, tab, tablet, 1tab',
      '1½ tablets': '1.5 tablet, 1.5 tab, 1½ tab, one and half tablet',
      '2 tablets': '2 tab, two tablets, 2tab',
      '¼ tablet': 'quarter tablet, quarter tab, ¼ tab, 0.25 tablet',
      '3 tablets': '3 tab, three tablets',
      '4 tablets': '4 tab, four tablets',
    },
  },
  capsule: {
    heading: 'Capsule',
    units: [DOSAGE_UNITS.capsule],
    bareMaximum: 4,
    defaults: ['1 capsule', '2 capsules'],
    aliases: {
      '1 capsule': '1 cap, one capsule, cap, capsule, 1cap',
      '2 capsules': '2 cap, two capsules, 2cap',
      '3 capsules': '3 cap, three capsules',
    },
  },
  liquid: {
    heading: 'Liquid',
    units: [DOSAGE_UNITS.ml],
    bareMaximum: 30,
    defaults: ['5 ml', '10 ml', '15 ml', '1 tea spoon', '1 table spoon'],
    aliases: {
      '5 ml': '5ml',
      '10 ml': '10ml',
      '15 ml': '15ml',
      '2.5 ml': '2.5ml',
      '1 ml': '1ml, one ml',
      '2 ml': '2ml, two ml',
      '20 ml': '20ml',
      '30 ml': '30ml',
      '½ tea spoon': 'half teaspoon, half tsp, ½ tsp',
      '1 tea spoon': '1 tsp, tsp, teaspoon, one teaspoon, 1 teaspoon, teaspoonful',
      '1 table spoon': '1 tbsp, tbsp, tablespoon, one tablespoon, tablespoonful',
    },
  },
  inhaler: {
    heading: 'Inhaler',
    units: [DOSAGE_UNITS.puff],
    defaults: ['1 puff', '2 puffs'],
    aliases: {
      '1 puff': '1puff, one puff, puff, 1 inhalation',
      '2 puffs': '2puffs, two puffs, 2 inhalations',
      '3 puffs': '3puffs',
    },
  },
  respule: {
    heading: 'Respule',
    units: [DOSAGE_UNITS.respule],
    bareMaximum: 2,
    defaults: ['1 respule'],
    aliases: {
      '1 respule': '1 resp, one respule, respule, nebule, 1 neb',
      '2 respules': '2 resp, two respules',
      '½ respule': 'half respule',
    },
  },
  drops: { ...drops, units: [DOSAGE_UNITS.drop] },
  // "1" may mean a drop or a ml
  oralDrops: { ...drops, units: [DOSAGE_UNITS.drop, DOSAGE_UNITS.ml] },
  spray: {
    heading: 'Spray',
    units: [DOSAGE_UNITS.spray],
    defaults: ['1 spray', '2 sprays'],
    aliases: {
      '1 spray': '1spray, one spray, spray',
      '2 sprays': '2sprays, two sprays',
      '1 spray in each nostril': 'each nostril, both nostrils, 1 spray both nostrils',
    },
  },
  injection: {
    heading: 'Injection',
    // 10 ml of insulin are 1,000 units
    units: [DOSAGE_UNITS.unit, DOSAGE_UNITS.iu, DOSAGE_UNITS.ml],
    defaults: ['1 ml', '2 ml', '1 vial'],
    aliases: {
      '1 ml': '1ml, one ml',
      '2 ml': '2ml, two ml',
      '1 vial': 'vial, one vial',
      '0.5 ml': '0.5ml, half ml',
      '1 ampoule': '1 amp, amp, ampoule, ampule',
    },
  },
  topical: {
    heading: 'Topical',
    units: [DOSAGE_UNITS.application],
    defaults: ['Apply a thin layer', 'Apply locally'],
    aliases: {
      'Apply a thin layer': 'thin layer, apply thin, thin coat',
      'Apply locally': 'apply, local, locally, la, l/a',
      'Apply as needed': 'as needed, when required, as required',
      '1 application': '1 app, one application',
    },
  },
  sachet: {
    heading: 'Sachet',
    units: [DOSAGE_UNITS.sachet],
    defaults: ['1 sachet'],
    aliases: {
      '1 sachet': '1sachet, one sachet, sachet, satchet, 1 pouch',
      '½ sachet': 'half sachet',
      '2 sachets': '2sachets, two sachets',
    },
  },
  suppository: {
    heading: 'Suppository',
    units: [DOSAGE_UNITS.suppository],
    defaults: ['1 suppository'],
    aliases: {
      '1 suppository': '1 supp, supp, one suppository, suppository',
      '½ suppository': 'half suppository',
      '1 pessary': 'pessary, one pessary',
    },
  },
  patch: {
    heading: 'Patch',
    units: [DOSAGE_UNITS.patch],
    defaults: ['1 patch'],
    aliases: { '1 patch': '1patch, one patch, patch', '2 patches': 'two patches', '½ patch': 'half patch' },
  },
} satisfies Record<string, DosageFormSpec>

/**
 * The table is checked with "satisfies" and not annotated, so its keys stay literal and this is a
 * union of the form names. A misspelt form in formPatterns then fails to compile.
 */
export type DosageForm = keyof typeof DOSAGE_FORMS

/** The first match wins: "nebuliser solution" is not a liquid to drink. */
const formPatterns: [DosageForm, RegExp][] = [
  ['respule', /respule|nebule/],
  ['oralDrops', /^(?!.*\b(eye|ear|nose|nasal|ophthalmic|otic)\b).*\bdrop/],
  ['drops', /\bdrop|^eye$/],
  ['inhaler', /inhaler|inhalation|rotacap|rotahaler|nebuli|puff|\b(mdi|dpi)\b/],
  ['spray', /spray/],
  ['injection', /inject|vial|ampoule|ampule|infusion|syringe|vaccine|insulin|\b(inj|pen)\b/],
  ['suppository', /suppositor|pessar|enema/],
  ['patch', /patch|transdermal/],
  [
    'topical',
    /cream|ointment|lotion|balm|paste|shampoo|soap|liniment|dusting|scalp|application|cleanser|body wash|face wash|\b(gel|oil)\b/,
  ],
  [
    'liquid',
    // "250 mg/5 ml" is a liquid, but "5000 IU/ml" only a strength
    /syrup|suspension|solution|elixir|liquid|tonic|emulsion|gargle|mouthwash|bottle|drink|expectorant|juice|(?<!\/ ?)\bml\b/,
  ],
  ['sachet', /sachet|satchet|granule|powder|pouch/],
  ['capsule', /capsule|vegicap|softgel|\b(cap|sgc)\b/],
  ['tablet', /tablet|caplet|chewable|effervescent|\b(tab|pill)\b/],
]

/**
 * Finds the form from words in the text, or returns undefined if no pattern matches, as for
 * "Paracetamol". "Eye Drops" is refused by the oralDrops pattern because of "eye" and falls to the
 * next one, drops. "Paracetamol 100 mg/ml Drops" is caught by oralDrops before any later pattern
 * sees it. "Powder for injection" is an injection, since that pattern stands before the one for
 * sachets.
 */
export function dosageFormOf(text: string): DosageForm | undefined {
  // The patterns are written in lower case and have no "i" flag.
  const lowerCase = text.toLowerCase()
  // None of the patterns has the "g" flag, so test() keeps no position from one call to the next.
  return formPatterns.find(([, pattern]) => pattern.test(lowerCase))?.[0]
}
