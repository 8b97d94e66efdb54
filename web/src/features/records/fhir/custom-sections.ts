// A doctor's own section with a title such as "Chief Complaints" joins the standard section of that meaning.
import type { Collected } from './collect'
import {
  DIAGNOSIS_COLUMNS,
  EXAMINATION_COLUMNS,
  HISTORY_COLUMNS,
  LAB_INVESTIGATION_COLUMNS,
  LAB_RESULT_COLUMNS,
  MEDICATION_COLUMNS,
  PROCEDURE_COLUMNS,
  REFERRAL_COLUMNS,
  VITAL_COLUMNS,
} from './columns'
import type { CustomSection, KeyValueItem, SectionColumn, SectionRow } from './types'
import { joinFilled } from './values/plain'

/** An item's key goes into the first column, and its value into the one named here. */
const ROW_GROUPS = {
  medications: [MEDICATION_COLUMNS, 'notes'],
  diagnosis: [DIAGNOSIS_COLUMNS, 'notes'],
  procedures: [PROCEDURE_COLUMNS, 'note'],
  labInvestigations: [LAB_INVESTIGATION_COLUMNS, 'remarks'],
  labResults: [LAB_RESULT_COLUMNS, 'value'],
  examination: [EXAMINATION_COLUMNS, 'detail'],
  history: [HISTORY_COLUMNS, 'note'],
  vitals: [VITAL_COLUMNS, 'value'],
  referrals: [REFERRAL_COLUMNS, 'notes'],
} satisfies Record<string, [SectionColumn[], string]>

/**
 * Symptoms and advice have no column table, because joinStandardSection builds their entries
 * itself instead of calling toRow.
 */
type Group = keyof typeof ROW_GROUPS | 'symptoms' | 'advice'

/**
 * Titles here must already be in the form that normaliseTitle returns, lower-case letters with
 * single spaces, or the lookup can't find them. Those under history must also suit
 * HISTORY_SUBKIND_PATTERNS, which picks the category of the row from the same title.
 */
const GROUP_TITLES: Record<Group, string[]> = {
  symptoms: ['chief complaint', 'chief complaints', 'symptom', 'symptoms'],
  advice: ['advice', 'advices'],
  medications: ['medication', 'medications', 'medicine', 'medicines'],
  diagnosis: ['diagnosis', 'diagnoses'],
  procedures: ['procedure', 'procedures'],
  labInvestigations: ['lab investigation', 'lab investigations', 'investigation', 'investigations'],
  labResults: ['lab result', 'lab results'],
  examination: ['examination finding', 'examination findings', 'examination'],
  history: [
    'patient medical history',
    'medical history',
    'history',
    'family history',
    'travel history',
    'recent travel history',
    'lifestyle habits',
    'other medical history',
    'allergy',
    'allergies',
    'drug allergy',
    'drug allergies',
    'past procedure',
    'past procedures',
  ],
  vitals: ['vital', 'vitals', 'vital sign', 'vital signs'],
  referrals: ['referral', 'referrals'],
}

/**
 * Turns the table round, from title to group. A title listed under two groups would go to the
 * later one, since a Map keeps the last value set for a key.
 */
const SECTION_TITLE_MAP = new Map(
  Object.entries(GROUP_TITLES).flatMap(([group, titles]) => titles.map((title) => [title, group as Group])),
)

/** The first match wins. */
const HISTORY_SUBKIND_PATTERNS = [
  ['family', 'family_history'],
  ['travel', 'travel_history'],
  ['lifestyle', 'lifestyle_habit'],
  ['drug allerg', 'drug_allergy'],
  ['allerg', 'other_allergy'],
  ['procedure', 'past_procedure'],
  ['other', 'other_medical_history'],
] as const

/**
 * "Lab-Investigations:" becomes "lab investigations". Digits count as separators too, so "Vitals
 * 2" becomes "vitals", and a title without any letter from a to z becomes empty and matches no
 * group.
 */
const normaliseTitle = (title: string) =>
  title
    .toLowerCase()
    .replace(/[^a-z]+/g, ' ')
    .trim()

/**
 * Builds a row that has every column of its group, blank except for the first, so that it has the
 * same keys whatever the item holds.
 */
function toRow(group: keyof typeof ROW_GROUPS, title: string, { key, value }: KeyValueItem): SectionRow {
  const [columns, valueKey] = ROW_GROUPS[group]
  const row = Object.fromEntries(columns.map((column, index) => [column.key, index === 0 ? key : '']))
  // The title is the normalised one, so the lower-case words can match. "drug allergies" also
  // contains "allerg", which is why the narrower pattern has to stand first. A plain "medical
  // history" matches none and becomes "condition".
  if (group === 'history')
    row.category = HISTORY_SUBKIND_PATTERNS.find(([word]) => title.includes(word))?.[1] ?? 'condition'
  // The value is set last because it has to replace the blank that its column was given above.
  return { ...row, [valueKey]: value }
}

/** False, and nothing is added, if the title names no standard section. */
export function joinStandardSection(found: Collected, section: CustomSection): boolean {
  const title = normaliseTitle(section.title)
  const group = SECTION_TITLE_MAP.get(title)
  // Leaves before anything is touched, so the caller can still show the section under its own
  // title.
  if (!group) return false
  for (const item of section.items) {
    const text = joinFilled([item.key, item.value], ': ')
    // An item with the key "Diet" and the value "low salt" becomes the single line "Diet: low
    // salt".
    if (group === 'advice') found.advice.push(text)
    else if (group !== 'symptoms') found[group].push(toRow(group, title, item))
    else {
      // The key alone is the name and the value an attribute without a label, while `item` holds
      // both as one text. Without a value there are no attributes.
      const entry = { name: item.key, attributes: item.value ? [{ label: '', value: item.value }] : [] }
      found.symptoms.push({ item: text, codes: { nalvo_code: '', snomed_code: '' }, lead: null, entry })
    }
  }
  // Also true for a known title with no items: the section is dealt with, though nothing was
  // added.
  return true
}
