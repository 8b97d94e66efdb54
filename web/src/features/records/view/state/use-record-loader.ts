import { useEffect, useMemo } from 'react'
import { messageOf } from '@common/error-text.ts'
import type { MedicalRecord, MedicalRecordsClient } from '../../client'
import {
  clearVitalTrends,
  getRecordsClient,
  onRecordsChanged,
  toRecordView,
  useSdk,
  type SdkContextValue,
} from '../../kit'

export const LOAD_FAILED = 'Failed to load records'

type Source = Pick<SdkContextValue, 'bid' | 'patientId' | 'linkedPatientIds' | 'store'>

/** Fills the store's records, from the cache first and then from the service. */
class RecordLoader {
  private readonly source: Source
  private labelOf: SdkContextValue['labelOf'] | undefined
  private shown: MedicalRecord[] | undefined
  /** Counts the loads. A response to any but the latest is dropped. */
  private latest = 0
  private isStopped = false

  constructor(source: Source) {
    this.source = source
  }

  /** Loads, and subscribes to the cache until the returned function is called. */
  start(): () => void {
    this.isStopped = false
    void this.load()
    const unsubscribe = onRecordsChanged('documents:changed', (client) => this.reread(client))
    return () => {
      unsubscribe()
      this.isStopped = true
      this.latest++
    }
  }

  /** The business's labels may arrive after the records. */
  setLabels(labelOf: SdkContextValue['labelOf']): void {
    this.labelOf = labelOf
    if (this.shown) this.show(this.shown)
  }

  async load(): Promise<void> {
    const load = ++this.latest
    const show = (records: MedicalRecord[], status: 'stale' | 'fresh') => {
      if (load !== this.latest) return
      this.show(records)
      this.slice.setStatus(status)
    }
    this.slice.setStatus('loading')
    try {
      const onStale = (records: MedicalRecord[]) => show(records, 'stale')
      show(await getRecordsClient().listDocuments({ ...this.scope, onStale }), 'fresh')
    } catch (error) {
      if (load === this.latest) this.slice.setError(messageOf(error, LOAD_FAILED))
    }
  }

  /** Asks the service to gather the patient's records from their sources again. False if that failed. */
  async refresh(): Promise<boolean> {
    const load = ++this.latest
    let isFresh = false
    this.slice.setStatus('loading')
    try {
      await getRecordsClient().refreshDocumentSource(this.scope)
      // That response lacks the linked patients' records; the cache has them all.
      await this.reread(getRecordsClient())
      isFresh = true
    } catch {
      // The list stays as it is.
    }
    // Another patient's view, or a later load, has its own outcome.
    if (load !== this.latest) return true
    this.slice.setStatus(isFresh ? 'fresh' : 'stale')
    return isFresh
  }

  private async reread(client: MedicalRecordsClient): Promise<void> {
    const { bid, patientId, linkedPatientIds = [] } = this.source
    for (const owner of [patientId, ...linkedPatientIds]) clearVitalTrends(bid, owner)
    const records = await client.listLocalDocuments(this.scope)
    if (!this.isStopped) this.show(records)
  }

  private show(records: MedicalRecord[]): void {
    this.shown = records
    this.slice.setAll(records.map((record) => toRecordView(record, this.labelOf)))
  }

  private get scope() {
    const { bid, patientId, linkedPatientIds } = this.source
    return { bid, patientId, linkedPatientIds, preferenceType: 'HTML' } as const
  }

  private get slice() {
    return this.source.store.getState().records
  }
}

export function useRecordLoader(): Pick<RecordLoader, 'load' | 'refresh'> {
  const { bid, patientId, linkedPatientIds, store, labelOf } = useSdk()
  const loader = useMemo(
    () => new RecordLoader({ bid, patientId, linkedPatientIds, store }),
    [bid, patientId, linkedPatientIds, store],
  )
  useEffect(() => loader.setLabels(labelOf), [loader, labelOf])
  useEffect(() => loader.start(), [loader])
  return loader
}
