// Gives results what only their report says: that it was withdrawn, of which day and which specimen it is.
import type { DiagnosticReport, FhirResource, Reference } from 'fhir/r4'
import { conceptText } from './values/concepts'
import { idIn, objectsOf } from './values/plain'
import { effectiveDateOf } from './values/since'

/** Where a value would be read as one of the blood. */
const SPECIMEN = /\b(urine|csf|cerebrospinal|pleural|ascitic|peritoneal|synovial|stool|sputum|semen)\b/i

function specimenOf({ specimen, code }: DiagnosticReport): Reference | undefined {
  const [only, ...others] = objectsOf(specimen)
  if (only && others.length === 0) return only
  const [display] = SPECIMEN.exec(conceptText(code)) ?? []
  return display ? { display } : undefined
}

const withdrawalOf = ({ status }: DiagnosticReport) =>
  (['entered-in-error', 'cancelled'] as const).find((one) => one === status)

export function withReportDetails(resources: FhirResource[]): FhirResource[] {
  const reports = resources
    .filter((one) => one.resourceType === 'DiagnosticReport')
    // Of two reports with the same result, the valid one counts
    .toSorted((a, b) => Number(!withdrawalOf(a)) - Number(!withdrawalOf(b)))
  const reportOf = new Map(
    reports.flatMap((one) => objectsOf(one.result).map(({ reference }) => [idIn(reference), one] as const)),
  )
  return resources.map((one) => {
    const report = one.resourceType === 'Observation' && reportOf.get(one.id ?? '')
    if (!report) return one
    const [specimen, status] = [one.specimen ?? specimenOf(report), withdrawalOf(report)]
    const { effectiveDateTime = report.effectivePeriod?.start } = report
    const isUndated = !effectiveDateOf(one)
    return {
      ...one,
      ...(specimen && { specimen }),
      ...(status && { status }),
      ...(isUndated && effectiveDateTime && { effectiveDateTime }),
    }
  })
}
