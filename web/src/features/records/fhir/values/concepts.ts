// Readers of FHIR's data types. Each returns an empty string for an absent value.
import type { Annotation, CodeableConcept, Coding, Extension, Quantity } from 'fhir/r4'
import { settings } from '@/core/settings'
import type { ConceptCodes } from '../types'
import { joinFilled, objectsOf, trimmed } from './plain'

type Concept = CodeableConcept | undefined

const systemOf = (coding: Coding) => trimmed(coding.system).toLowerCase()
const isNalvoSystem = (coding: Coding) => systemOf(coding).includes(settings.makerDomain)
const isSnomedSystem = (coding: Coding) => systemOf(coding).includes('snomed')
const isMedicalDatabaseSystem = (coding: Coding) =>
  [`${settings.makerDomain}/mdb`, `mdb.${settings.makerDomain}`].some((part) =>
    systemOf(coding).includes(part),
  )

export const codingsOf = (concept: Concept): Coding[] => objectsOf(concept?.coding)

export const allCodings = (concepts: CodeableConcept[] | undefined): Coding[] =>
  objectsOf(concepts).flatMap(codingsOf)

export const conceptTexts = (concepts: CodeableConcept[] | undefined): string[] =>
  objectsOf(concepts).flatMap(({ text }) => (typeof text === 'string' ? text : []))

export const hasCode = (codings: Coding[], code: string): boolean =>
  codings.some((coding) => coding.code === code)

export const hasDisplay = (codings: Coding[], text: string): boolean =>
  codings.some(({ display }) => trimmed(display).toLowerCase() === text.toLowerCase())

export const firstCodeOf = (concept: Concept): string => trimmed(codingsOf(concept)[0]?.code).toLowerCase()

const wordsOf = (text: string) =>
  ` ${text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()} `

/** The maker's own wording comes first, then SNOMED's, then any other. */
function namedCoding(concept: Concept): Coding | undefined {
  const named = codingsOf(concept).filter(({ display }) => trimmed(display))
  return named.find(isNalvoSystem) ?? named.find(isSnomedSystem) ?? named[0]
}

/**
 * What a few characters can add: doubt ("? Dengue fever"), a grade ("+++"), a Rhesus factor ("A-"), or when a glucose was
 * taken (laboratories give "FBS" and "PPBS" the code of any glucose).
 */
const SHORT_ADDITION = /^\(?\?\)?\s*\p{L}|\p{L}\s*\(?\?\)?$|\+|-$|^(F|PP|R)(BS|BG|PG)$/iu

/**
 * The text that was written, if it says more than the code's name: "Left knee replacement", or "Ibuprofen 400 mg". A
 * single word is mostly an abbreviation, and the maker's own names are complete.
 */
function fullerText(concept: Concept): string {
  const coding = namedCoding(concept)
  if (!coding || isNalvoSystem(coding)) return ''
  const [text, display] = [trimmed(concept?.text), trimmed(coding.display)]
  if (SHORT_ADDITION.test(text) && !SHORT_ADDITION.test(display)) return text
  const [words, name] = [wordsOf(text).trim().split(' '), wordsOf(display)]
  return words.length > 1 && words.some((word) => !name.includes(` ${word} `)) ? text : ''
}

/** None if the text says more than the code: a note would publish it as no more than that. */
const codeIn = (concept: Concept, isSystem: (coding: Coding) => boolean) =>
  fullerText(concept)
    ? ''
    : trimmed(codingsOf(concept).find((coding) => coding.code && isSystem(coding))?.code)

export const mdbCodeOf = (concept: Concept): string => codeIn(concept, isMedicalDatabaseSystem)
export const snomedCodeOf = (concept: Concept): string => codeIn(concept, isSnomedSystem)

export const conceptCodes = (concept: Concept): ConceptCodes => ({
  nalvo_code: mdbCodeOf(concept),
  snomed_code: snomedCodeOf(concept),
})

export const conceptDisplay = (concept: Concept): string =>
  fullerText(concept) || trimmed(namedCoding(concept)?.display) || trimmed(concept?.text)

const SNOMED_ANSWERS = new Map([
  ['2667000', 'Absent'],
  ['52101004', 'Present'],
  ['260385009', 'Negative'],
  ['10828004', 'Positive'],
  ['373067005', 'No'],
  ['373066001', 'Yes'],
])

/** Like `conceptDisplay`, but a concept that has only a code is shown as that code instead of being left out. */
export function conceptText(concept: Concept): string {
  const code = trimmed(codingsOf(concept).find((coding) => trimmed(coding.code))?.code)
  return conceptDisplay(concept) || (SNOMED_ANSWERS.get(code) ?? code)
}

/**
 * A concept with something that changes its meaning, such as "Cataract (left eye)" or "Fever (absent)". It has no codes:
 * with them a note would merge it into a row without that addition, or publish it as one.
 */
export function qualified(concept: Concept, qualifier: string): Concept {
  const name = conceptText(concept)
  return name && qualifier ? { text: `${name} (${qualifier})` } : concept
}

/** "Tab Metformin" is no dose if only the code's name has the "500 mg". */
export function withStrength(medicine: Concept): Concept {
  const [name, coded] = [conceptText(medicine), trimmed(namedCoding(medicine)?.display)]
  const numbers = coded.match(/\d+(\.\d+)?/g) ?? []
  return numbers.every((number) => name.includes(number)) ? medicine : qualified(medicine, coded)
}

/** Names the side or place, unless the concept does. "Cleft lip" doesn't say "left". */
export function atSite(concept: Concept, sites: CodeableConcept | CodeableConcept[] | undefined): Concept {
  const name = wordsOf(conceptText(concept))
  const unnamed = objectsOf([sites ?? []].flat())
    .map(conceptText)
    .filter((site) => !name.includes(wordsOf(site)))
  return qualified(concept, joinFilled(unnamed, ', '))
}

/** With its comparator: "<0.01" is not 0.01. A value that is text, which FHIR doesn't allow, is kept as it is. */
export function quantityValue(quantity: Quantity | undefined): string {
  const value: unknown = quantity?.value
  const amount = Number.isFinite(value) ? String(value) : trimmed(value)
  return amount && `${trimmed(quantity?.comparator)}${amount}`
}

/** Of the UCUM codes that aren't written like the unit. */
const UNITS_BY_CODE = new Map([
  ['1', ''],
  ['Cel', '°C'],
  ['[degF]', '°F'],
  ['[in_i]', 'in'],
  ['[lb_av]', 'lb'],
])

/** Many systems give only the unit's code, such as "mm[Hg]" or "10*3/uL". */
export function quantityUnit(quantity: Quantity | undefined): string {
  const [unit, code] = [trimmed(quantity?.unit), trimmed(quantity?.code)]
  if (unit && unit !== code) return unit
  return UNITS_BY_CODE.get(code) ?? code.replace(/[[\]{}]/g, '').replaceAll('10*', '10^')
}

export function quantityText(quantity: Quantity | undefined): string {
  const value = quantityValue(quantity)
  return value && joinFilled([value, quantityUnit(quantity)], ' ')
}

export const annotationText = (notes: Annotation[] | undefined): string =>
  joinFilled(
    objectsOf(notes).map(({ text }) => trimmed(text)),
    '\n',
  )

/** One of the maker's extensions of a resource. */
export const findExtension = (
  resource: { extension?: Extension[] | undefined } | undefined,
  name: 'care_context_id' | 'ipd_notes' | 'planned_procedures',
): Extension | undefined =>
  objectsOf(resource?.extension).find(({ url }) => url === `${settings.fhirExtensionBase}/${name}`)
