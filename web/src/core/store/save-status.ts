import type { DocumentSaveStatus } from './session-types'

/** Whether a text waits to be saved. */
export const isUnsaved = (status: DocumentSaveStatus | undefined) => status === 'typing' || status === 'error'
