/*
 * Loads the trend of one vital, or the table of one smart record, through useLoad, whose key
 * decides when a request is made. A finished table is kept in a map shared by all users of the
 * hook, under its record id and with a signature of what it was built from. A matching signature
 * skips the request; a changed one loads again and replaces the entry.
 */
import { useMemo } from 'react'
import type { ParameterTrend } from '../../client'
import { getRecordsClient } from '../binding/kit-client'
import { useRecord, useSdk } from '../binding/sdk-context'
import { formatRecordDate } from '../model/dates'
import { parseSmartReport, toSmartTable } from './smart-report'
import type { SmartTable } from './types'
import { useLoad, type Load } from './use-load'

/** All readings of a vital. Pass `useRecordPatientId` as the owner: a record may be a linked patient's. */
export function useParameterTrend(parameterId: string | undefined, ownerId?: string): Load<ParameterTrend> {
  const sdk = useSdk()
  // A new object on each render is harmless, since the load is keyed by its JSON text.
  const options = parameterId ? { parameterId, bid: sdk.bid, patientId: ownerId || sdk.patientId } : null
  return useLoad(options && JSON.stringify(options), () => getRecordsClient().getParameterTrend(options!))
}

const EMPTY_TABLE: SmartTable = { columns: ['Latest'], rows: [] }
const MAX_TABLES = 100
const tables = new Map<string, { signature: string; table: SmartTable }>()

/**
 * Takes effect at the next lookup; a mounted panel keeps the table it already holds.
 */
export function forgetSmartTable(recordId: string): void {
  tables.delete(recordId)
}

/** The vitals of a smart record; "idle" for any other. */
export function useSmartTable(recordId: string | null): { status: Load<never>['status']; table: SmartTable } {
  const { bid, patientId } = useSdk()
  const record = useRecord(recordId)
  // The creation time is included because it becomes the date of each cell.
  const signature = record?.isSmart
    ? [bid, record.id, record.createdAtEpoch, record.revision].join(':')
    : null
  const cached = useMemo(() => {
    const entry = tables.get(recordId ?? '')
    return entry?.signature === signature ? entry.table : null
  }, [recordId, signature])

  const { status, data } = useLoad(cached ? null : signature, async () => {
    const { id, createdAtEpoch } = record!
    const report = await getRecordsClient().getSmartReport({ documentId: id, bid, patientId })
    const origin = { recordId: id, date: formatRecordDate(createdAtEpoch), dateEpoch: createdAtEpoch }
    const table = toSmartTable(parseSmartReport(report), origin)
    // Not stored, so a later mount asks again.
    if (table.rows.length === 0) return EMPTY_TABLE
    // A Map iterates in insertion order, so the first key is the one stored longest ago. Replacing
    // an entry adds none and evicts nothing.
    if (!tables.has(id) && tables.size >= MAX_TABLES) tables.delete(tables.keys().next().value!)
    tables.set(id, { signature: signature!, table })
    return table
  })
  return cached ? { status: 'loaded', table: cached } : { status, table: data ?? EMPTY_TABLE }
}
