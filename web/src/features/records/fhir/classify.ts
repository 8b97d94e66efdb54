/*
 * Decides which list of the converted record one FHIR resource goes to, or why it goes to none.
 * classifyResource turns away withdrawn and do-not-perform resources first, then branches on the
 * resource type. Observations, service requests, care plans and conditions are matched by their
 * category against ordered rule tables, appointments by the codings of their type, and the other
 * types by a plain lookup. The result is either a bucket name, which the caller uses as the key of
 * a collector, or an object whose reason ends up in the diagnostics. No state is kept between
 * calls.
 */
import type {
  AllergyIntolerance,
  Appointment,
  CarePlan,
  CodeableConcept,
  Condition,
  FamilyMemberHistory,
  FhirResource,
  MedicationRequest,
  MedicationStatement,
  Observation,
  Procedure,
  ServiceRequest,
} from 'fhir/r4'
import { allCodings, codingsOf, conceptTexts, hasCode, hasDisplay } from './values/concepts'
import { joinFilled } from './values/plain'

/** The kinds of resource that each bucket takes. */
export interface BucketResources {
  header: FhirResource
  symptoms: Observation | Condition
  vitals: Observation
  examination: Observation
  diagnosis: Condition
  history: Condition | Observation | Procedure
  allergies: AllergyIntolerance
  familyHistory: FamilyMemberHistory
  medications: MedicationRequest
  currentMedications: MedicationStatement
  labInvestigations: ServiceRequest
  labResults: Observation
  procedures: ServiceRequest
  advice: CarePlan
  clinicalNote: CarePlan
  notes: Observation
  referral: ServiceRequest
  ipAdmission: ServiceRequest
  customSection: CarePlan
  followUp: Appointment
}

/**
 * The collectors are typed over this union, so a new key in BucketResources doesn't compile until
 * it has a collector too.
 */
export type ResourceBucket = keyof BucketResources

/** A resource's bucket, or the reason that it has none. One that was withdrawn isn't missed. */
type Classification = ResourceBucket | { reason: string; isWithdrawn?: boolean }

/**
 * A type listed here is not reported as "not mapped". Its collector adds no row of its own and
 * acts only on in-patient encounters.
 */
const HEADER_RESOURCE_TYPES = [
  'Composition',
  'Encounter',
  'Patient',
  'Practitioner',
  'PractitionerRole',
  'Organization',
  'DocumentReference',
  // Read by the orders that refer to it.
  'Medication',
]

/**
 * For types whose bucket doesn't depend on a category. Types with a branch of their own in
 * classifyResource never get as far as this map.
 */
const BUCKET_BY_TYPE = new Map<string, ResourceBucket>([
  ...HEADER_RESOURCE_TYPES.map((type) => [type, 'header'] as const),
  ['FamilyMemberHistory', 'familyHistory'],
  ['AllergyIntolerance', 'allergies'],
  ['Procedure', 'history'],
  ['MedicationRequest', 'medications'],
  ['MedicationStatement', 'currentMedications'],
])

const SYMPTOM_CATEGORY_CODES = ['symptom', '418799008', 's-8068301606']
/**
 * Looked for in the category of a service request and, if that has no codings, in the request's
 * own code.
 */
const IP_ADMISSION_CODE = '32485007'

/** By the code of the composition's section that lists a condition. It outranks the condition's own category. */
const SECTION_BY_SNOMED_CODE = new Map<string, ResourceBucket>([
  ['422843007', 'symptoms'],
  ['371529009', 'history'],
  ['722446000', 'history'],
  ['282291009', 'diagnosis'],
])

/** The first rule that one of the category's codings meets wins. */
type CategoryRules = [bucket: ResourceBucket, code: string, display?: string][]

/**
 * The order decides between several matches: an observation that is coded as both "laboratory" and
 * "vital-signs" goes to the vitals, because that rule stands first.
 */
const OBSERVATION_RULES: CategoryRules = [
  ['vitals', 'vital-signs'],
  ['examination', 'exam'],
  ['history', 'social-history'],
  ['labResults', 'laboratory'],
  ['notes', 'survey'],
  ...SYMPTOM_CATEGORY_CODES.map((code): CategoryRules[number] => ['symptoms', code]),
]

const CONDITION_RULES: CategoryRules = [
  ['diagnosis', 'encounter-diagnosis'],
  ['history', 'problem-list-item'],
]

/**
 * The third item is a display text that also counts as a match, for codings that carry the name
 * but not the expected code.
 */
const SERVICE_REQUEST_RULES: CategoryRules = [
  ['labInvestigations', '108252007', 'Laboratory procedure'],
  ['procedures', '387713003', 'Surgical procedure'],
  ['ipAdmission', IP_ADMISSION_CODE],
  ['referral', '3457005', 'Patient referral'],
]

const CARE_PLAN_RULES: CategoryRules = [
  ['advice', '386464006', 'Medical advice'],
  ['clinicalNote', '371530004', 'Clinical note'],
]

/**
 * Walks the rules, not the codings, so the order of the codings in the resource has no effect.
 * Gives undefined if no rule matches, which lets callers fall back with ??.
 */
function byCategory(category: CodeableConcept[] | undefined, rules: CategoryRules) {
  const codings = allCodings(category)
  return rules.find(
    ([, code, display]) => hasCode(codings, code) || (display && hasDisplay(codings, display)),
  )?.[0]
}

/**
 * Builds the reason when no rule matched. A category coded "imaging" gives: Observation category
 * "imaging" is not mapped. Without any names to list, it says that there is no category.
 */
const unmappedCategory = (type: string, names: (string | undefined)[]) => {
  const list = joinFilled(names, ', ')
  return { reason: list ? `${type} category "${list}" is not mapped` : `${type} has no category` }
}

function classifyObservation({ category }: Observation): Classification {
  const codes = allCodings(category).map(({ code }) => code)
  return byCategory(category, OBSERVATION_RULES) ?? unmappedCategory('Observation', codes)
}

function classifyServiceRequest({ category, code }: ServiceRequest): Classification {
  const labels = allCodings(category).map((coding) => coding.display ?? coding.code)
  // Applies only when the category has no codings at all. A category that is present but unknown
  // is reported instead, even if the request's own code is the admission code.
  if (labels.length === 0 && hasCode(codingsOf(code), IP_ADMISSION_CODE)) return 'ipAdmission'
  return byCategory(category, SERVICE_REQUEST_RULES) ?? unmappedCategory('ServiceRequest', labels)
}

function classifyCarePlan({ category, intent }: CarePlan): Classification {
  const texts = conceptTexts(category)
  // Tested before the coded rules, so a plan with this category text is a custom section even if
  // another of its codings means advice.
  if (texts.includes('custom_section')) return 'customSection'
  const bucket = byCategory(category, CARE_PLAN_RULES)
  if (bucket) return bucket
  // The intent is a fallback for plans whose category matched no rule. It never overrules a
  // category that did.
  if (intent === 'plan') return 'advice'
  if (intent === 'proposal') return 'clinicalNote'
  return { reason: `CarePlan has no recognised category or intent (${texts.join(', ') || 'none'})` }
}

/** The last is SNOMED's. */
const FOLLOW_UP_CODES = ['FOLLOWUP', 'FU', '185389009']

function classifyAppointment({ appointmentType }: Appointment): Classification {
  const codings = codingsOf(appointmentType)
  const isFollowUp = FOLLOW_UP_CODES.some((code) => hasCode(codings, code))
  // An appointment without a coded type is taken as a follow-up. Past this line there is at least
  // one coding, so "none" in the reason below stands for a coding without a code.
  if (codings.length === 0 || isFollowUp) return 'followUp'
  return { reason: `Appointment type "${codings[0]?.code ?? 'none'}" is not a follow-up` }
}

/**
 * These are left out once cancelled. Medicines and requests are kept, with the status shown in their rows.
 */
const CANCELLED_STATUS = new Map([
  ['Appointment', 'cancelled'],
  ['CarePlan', 'revoked'],
  ['Observation', 'cancelled'],
  ['Procedure', 'not-done'],
  ['Immunization', 'not-done'],
])

/** A withdrawn entry would read as a fact. */
function withdrawalReason(resource: FhirResource): string | undefined {
  // Types such as Condition have a coded verificationStatus, others a plain status string, and
  // some have neither. The "in" checks also narrow the union for the compiler.
  const verification = 'verificationStatus' in resource ? codingsOf(resource.verificationStatus) : []
  const status = 'status' in resource ? resource.status : undefined
  if (status === 'entered-in-error' || hasCode(verification, 'entered-in-error'))
    return 'was entered in error'
  // A type that isn't in the map keeps its entry whatever its status. A revoked ServiceRequest
  // therefore passes here, and the ipAdmission collector tests for that status itself.
  const cancelled = CANCELLED_STATUS.get(resource.resourceType)
  return cancelled && status === cancelled ? `has the status "${cancelled}"` : undefined
}

/** An order not to give a drug would read as a prescription. */
export const isForbidden = (resource: FhirResource): boolean =>
  'doNotPerform' in resource && resource.doNotPerform === true

export function classifyResource(resource: FhirResource, sectionCode = ''): Classification {
  const type = resource.resourceType
  const withdrawn = withdrawalReason(resource)
  // Must come before the do-not-perform test. The caller leaves withdrawn resources out of the
  // entries it names as not shown, so a withdrawn "do not give" order would otherwise be named
  // there.
  if (withdrawn) return { reason: `${type} ${withdrawn}`, isWithdrawn: true }
  if (isForbidden(resource)) return { reason: `${type} is marked do-not-perform` }
  if (type === 'Observation') return classifyObservation(resource)
  if (type === 'ServiceRequest') return classifyServiceRequest(resource)
  if (type === 'CarePlan') return classifyCarePlan(resource)
  if (type === 'Appointment') return classifyAppointment(resource)
  if (type !== 'Condition')
    return BUCKET_BY_TYPE.get(type) ?? { reason: `resource type "${type}" is not mapped` }
  // A condition with the category "encounter-diagnosis" in a section coded 371529009 becomes
  // history. If the section's code isn't in the map, the category decides.
  const bucket = SECTION_BY_SNOMED_CODE.get(sectionCode) ?? byCategory(resource.category, CONDITION_RULES)
  return bucket ?? { reason: 'Condition has no recognised category' }
}
