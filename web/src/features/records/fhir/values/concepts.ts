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

const codeIn = (concept: Concept, isSystem: (coding: Coding) => boolean) =>
  trimmed(codingsOf(concept).find((coding) => coding.code && isSystem(coding))?.code)

export const mdbCodeOf = (concept: Concept): string => codeIn(concept, isMedicalDatabaseSystem)
export const snomedCodeOf = (concept: Concept): string => codeIn(concept, isSnomedSystem)

export const conceptCodes = (concept: Concept): ConceptCodes => ({
  nalvo_code: mdbCodeOf(concept),
  snomed_code: snomedCodeOf(concept),
})

/** The maker's own wording comes first, then SNOMED's, then any other. */
export function conceptDisplay(concept: Concept): string {
  const named = codingsOf(concept).filter(({ display }) => display)
  const coding = named.find(isNalvoSystem) ?? named.find(isSnomedSystem) ?? named[0]
  return trimmed(coding?.display) || trimmed(concept?.text)
}

/** With its comparator: "<0.01" is not 0.01. */
export function quantityValue(quantity: Quantity | undefined): string {
  const value = quantity?.value
  return typeof value === 'number' && !Number.isNaN(value) ? `${trimmed(quantity?.comparator)}${value}` : ''
}

export const quantityUnit = (quantity: Quantity | undefined): string => trimmed(quantity?.unit)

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
