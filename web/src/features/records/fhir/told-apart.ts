// Tells apart results of one name: by the germ for which an antibiotic was tested, and by the time of day.
import type { FhirResource, Observation } from 'fhir/r4'
import { conceptText, qualified } from './values/concepts'
import { parseFhirDay } from './values/dates'
import { observedText } from './values/observed-value'
import { idIn, objectsOf, trimmed } from './values/plain'

/** Reads a detail of each observation, but only where others with the same key have another one. */
function whereItDiffers(
  observations: Observation[],
  keyOf: (observation: Observation) => string,
  detailOf: (observation: Observation) => string,
) {
  const details = new Map<string, Set<string>>()
  for (const one of observations) {
    const key = keyOf(one)
    details.set(key, (details.get(key) ?? new Set()).add(detailOf(one)))
  }
  return (one: Observation) => ((details.get(keyOf(one))?.size ?? 0) > 1 ? detailOf(one) : '')
}

const nameOf = ({ code }: Observation) => conceptText(code)

/** The germ, by the id of each antibiotic's result. */
function germsByResult(observations: Observation[]): Map<string | undefined, string> {
  const germOf = ({ valueString, valueCodeableConcept }: Observation) =>
    trimmed(valueString) || conceptText(valueCodeableConcept)
  return new Map(
    observations.flatMap((one) =>
      objectsOf(one.hasMember).map((member) => [idIn(member.reference), germOf(one)] as const),
    ),
  )
}

const instantOf = ({ effectiveDateTime, effectiveInstant, effectivePeriod }: Observation) => {
  const text = trimmed(effectiveDateTime ?? effectiveInstant ?? effectivePeriod?.start)
  return text.includes('T') ? parseFhirDay(text) : null
}

const timeOf = (observation: Observation) =>
  (observedText(observation) || observation.component) && instantOf(observation)?.toTimeString().slice(0, 5)

/** Two germs of a culture list the same antibiotics, and a potassium of 6.8 may have been followed by one of 4.2. */
export function tellResultsApart(resources: FhirResource[]): FhirResource[] {
  const observations = resources.filter((one) => one.resourceType === 'Observation')
  const germs = germsByResult(observations)
  const germ = whereItDiffers(observations, nameOf, ({ id }) => germs.get(id) ?? '')
  const time = whereItDiffers(
    observations,
    (one) => `${nameOf(one)} ${instantOf(one)?.toDateString()}`,
    (one) => timeOf(one) || '',
  )
  return resources.map((one) => {
    if (one.resourceType !== 'Observation') return one
    const note = time(one) && [...objectsOf(one.note), { text: `At ${time(one)}` }]
    return { ...one, code: qualified(one.code, germ(one)) ?? one.code, ...(note && { note }) }
  })
}
