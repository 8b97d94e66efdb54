// Dates what an export of several visits dates only by the visit: a dengue fever of years ago would read as today's.
import type { FhirResource } from 'fhir/r4'
import { readPrescriptionHeader } from './header'
import { allCodings, hasCode, qualified } from './values/concepts'
import { calendarDaysBetween, formatFhirDate } from './values/dates'
import { idIn } from './values/plain'
import { effectiveDateOf, onsetText } from './values/since'

export function withVisitDates(resources: FhirResource[]): FhirResource[] {
  const visits = resources.filter((one) => one.resourceType === 'Encounter')
  if (visits.length < 2) return resources
  const starts = new Map(visits.map(({ id, period }) => [id, period?.start]))
  const { date } = readPrescriptionHeader(resources)

  return resources.map((one) => {
    if (one.resourceType !== 'Observation' && one.resourceType !== 'Condition') return one
    const start = starts.get(idIn(one.encounter?.reference))
    // A missing or unreadable date gives null, which `Number` makes 0. So only a visit at least
    // one calendar day before the header's date goes on: 2024-03-01 against 2024-03-05 gives 4.
    if (!start || !(Number(calendarDaysBetween(start, date)) > 0)) return one
    if (one.resourceType === 'Observation')
      return effectiveDateOf(one) ? one : { ...one, effectiveDateTime: start }
    // A problem-list entry outlasts the visit, so it gets no visit date.
    const isLasting = hasCode(allCodings(one.category), 'problem-list-item')
    // Gives "Dengue fever (noted on 01 Mar 2024)" without codes. A concept with no name comes back
    // as it was, possibly undefined.
    const code = qualified(one.code, `noted on ${formatFhirDate(start)}`)
    return isLasting || onsetText(one) || !code ? one : { ...one, code }
  })
}
