import { noteChange, storeChanged } from './changes'
import {
  inBatches,
  inTransaction,
  isCasePending,
  openRecordsDb,
  type LocalCase,
  type WriteTransaction,
} from './schema'

/** The care contexts. Every operation is one transaction. */
export const caseTable = {
  /** Most recently updated first. Excludes deleted and archived ones. */
  async getCasesForOids(bid: string, oids: readonly string[]): Promise<LocalCase[]> {
    const index = (await openRecordsDb()).transaction('cases').store.index('by-bid-oid')
    const rows = await Promise.all([...new Set(oids)].map((oid) => index.getAll([bid, oid])))
    return rows
      .flat()
      .filter((row) => row.status !== 'D' && !row.isArchived)
      .sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0))
  },

  getCase: async (id: string) => (await openRecordsDb()).get('cases', id),
  getAllCases: async () => (await openRecordsDb()).getAll('cases'),
  getArchivedCases: async (): Promise<LocalCase[]> =>
    (await caseTable.getAllCases()).filter((row) => row.isArchived),
  getPendingCasesCount: async (): Promise<number> =>
    (await caseTable.getAllCases()).filter(isCasePending).length,

  /** Writes the result of `merge` for each item and its current row; null leaves the row alone. */
  async upsertCases<Item extends { id: string }>(
    items: readonly Item[],
    merge: (item: Item, current: LocalCase | undefined) => LocalCase | 'delete' | null,
  ): Promise<void> {
    let isWritten = false
    await inTransaction(['cases'], (transaction) => {
      const store = transaction.objectStore('cases')
      return inBatches(items, async (item) => {
        const next = merge(item, await store.get(item.id))
        if (!next) return
        isWritten = true
        await (next === 'delete' ? store.delete(item.id) : store.put(next))
      })
    })
    if (isWritten) storeChanged.cases.emit()
  },

  /** Merges the result of `change` into an existing row; null writes nothing. */
  patchCase: (id: string, change: (current: LocalCase) => Partial<LocalCase> | null): Promise<void> =>
    caseTable.upsertCases([{ id }], (_, row) => {
      const fields = row && change(row)
      return fields ? { ...row, ...fields } : null
    }),

  /** Also removes the care context from every record that references it. Returns the row. */
  async markCaseArchived(id: string): Promise<LocalCase | undefined> {
    const { row, memberCount } = await inTransaction(['cases', 'records'], async (transaction) => {
      const cases = transaction.objectStore('cases')
      const row = await cases.get(id)
      if (row) await cases.put({ ...row, isArchived: true })
      return { row, memberCount: await removeCaseFromRecords(transaction, id) }
    })
    if (row) storeChanged.cases.emit()
    if (memberCount > 0) storeChanged.records.emit()
    return row
  },

  deleteCase(id: string): Promise<void> {
    noteChange('case', id)
    return caseTable.upsertCases([{ id }], () => 'delete')
  },
}

/** Returns how many records named the care context. */
async function removeCaseFromRecords(transaction: WriteTransaction, id: string): Promise<number> {
  const records = transaction.objectStore('records')
  const members = (await records.getAll()).filter((record) => record.caseIDs.includes(id))
  await inBatches(members, (record) =>
    records.put({ ...record, caseIDs: record.caseIDs.filter((other) => other !== id) }),
  )
  return members.length
}
