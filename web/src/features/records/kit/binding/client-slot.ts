import type { MedicalRecordsClient, RecordsLogEvent } from '../../client'

interface Binding {
  client: MedicalRecordsClient
  onLog: ((event: RecordsLogEvent) => void) | undefined
  /** The last token from a configuration. The client may have renewed it since. */
  handedToken: string | undefined
}

/** The records view's one client. In a file of its own, so that sign-out can drop it without loading its code. */
export const clientSlot: { current: Binding | null } = { current: null }
