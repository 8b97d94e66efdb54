/*
 * Forms the entry point of the recording client, pairing access to the shared instance with the
 * values and types its callers use.
 */
import { ScribeClient, type ScribeClientConfig } from './scribe-client'

/** Returns the singleton client, creating or replacing it as the configuration requires. */
export const getInstance = (config: ScribeClientConfig): ScribeClient => ScribeClient.getInstance(config)

/**
 * Exported as types only, so importers can name the class but must obtain an instance through
 * getInstance.
 */
export type { ScribeClient, ScribeClientConfig }
export { loadWorkerScript, prepareRecorders } from '../sdk'
export { SCRIBE_STATUS_CODES, ScribeClientErrorCode, type ScribeClientResponse } from './results'
export { TemplateType } from './template-type'
export type { CompatibilityTestType, TestStatus } from './compatibility-test'
export type { TemplateListEntry } from './documents-api'
export type { DoctorHeaderFooter } from './header-footer'
export type { PollUpdate } from './output-api'
export type { WidgetCallbacks } from './widget'
