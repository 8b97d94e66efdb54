/**
 * Reports what the records client does to a callback supplied by its host, and does nothing when
 * there is none. An operation calls of() once to fix its event type, entity and owner, and then
 * calls success or failure with what is known by then. Both end in log(), which adds the name and
 * the time.
 */
export interface RecordsLogEvent {
  eventType: 'create' | 'read' | 'update' | 'delete'
  entityType: 'records' | 'cases' | 'appointments'
  status: 'success' | 'failure'
  platform: 'database' | 'network'
  patientOid?: string
  bid?: string
  message?: string
  params?: Record<string, unknown>
  /** Such as "Records_TS_SDK_CREATE". */
  eventName: string
  timestamp: number
}

type Event = RecordsLogEvent
type Outcome = (platform: Event['platform'], params?: Event['params'], message?: string) => void
export type OperationLog = Record<Event['status'], Outcome>

const entityWords = { records: 'Records', cases: 'Cases', appointments: 'Appointments' }

export class RecordsLogger {
  private readonly onLog: ((event: Event) => void) | undefined

  constructor(onLog?: (event: Event) => void) {
    this.onLog = onLog
  }

  log(event: Omit<Event, 'eventName' | 'timestamp'>): void {
    // For example, an update of cases becomes "Cases_TS_SDK_UPDATE".
    const eventName = `${entityWords[event.entityType]}_TS_SDK_${event.eventType.toUpperCase()}`
    try {
      this.onLog?.({ ...event, eventName, timestamp: Date.now() })
    } catch (error) {
      // Broken telemetry must not make a sent change look unsent.
      console.error('The records log callback failed:', error)
    }
  }

  /** The log of one operation: `logger.of('read', 'records').success('network', { count })`. */
  of(
    eventType: Event['eventType'],
    entityType: Event['entityType'],
    owner: Pick<Event, 'patientOid' | 'bid'> = {},
  ): OperationLog {
    // The status is bound first and the details come later. Absent params and an absent or empty
    // message are left out of the event altogether, not set to undefined.
    const outcome =
      (status: Event['status']): Outcome =>
      (platform, params, message) =>
        this.log({
          eventType,
          entityType,
          status,
          platform,
          ...owner,
          ...(params && { params }),
          ...(message && { message }),
        })
    return { success: outcome('success'), failure: outcome('failure') }
  }
}
