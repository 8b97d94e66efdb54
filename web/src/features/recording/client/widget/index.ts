export { WidgetManager } from './manager'
export type { PatientStartRequest, WidgetCallbacks, WidgetConfig } from './types'
