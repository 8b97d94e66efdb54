/**
 * Turns a record's FHIR R4 bundle into sections. `classify.ts` decides where a resource goes, `readers/` make rows of
 * resources with the help of `values/` and `text/`, and `build-sections.ts` puts them in order. Nothing here has state.
 */
export { fhirBundleToSections } from './bundle-to-sections'
export { cellText, isFilled } from './columns'
export * from './section-content'
export { remarkRecordSyntax } from './text/markdown-parser'
export { repairMarkers } from './text/markdown-repairs'
export type * from './types'
export { formatFhirDate, parseFhirDay } from './values/dates'
