import { telemetry } from '@/core/telemetry'

/** Logs usage events under a prefix, with the id of the session in the page's URL. */
export const usageLogger = (prefix: string) => (action: string, properties?: Record<string, unknown>) =>
  telemetry.log({
    name: `${prefix}_${action}`,
    properties: { session_id: new URLSearchParams(window.location.search).get('id') ?? '', ...properties },
  })

export const logEditorEvent = usageLogger('editor')
export const vitalTelemetry = usageLogger('vital')
export const lineItemTelemetry = usageLogger('line_item')
