/**
 * One patient's records on screen: `<SdkProvider …><SmartRecordsView … /></SdkProvider>`. `state/` loads them and keeps
 * the stack of views, `sidebar/` lists them, and the other folders fill the main area. Load it on demand.
 */
export type { ListPayload, PrescriptionSection } from '../fhir'
export { fhirBundleToSections, parseFhirDay } from '../fhir'
export { SdkProvider } from '../kit'
export { SmartRecordsView } from './smart-records-view'
export { NO_TICKS, useTicks } from './state/use-ticks'
export type { MainView } from './state/use-view-stack'
