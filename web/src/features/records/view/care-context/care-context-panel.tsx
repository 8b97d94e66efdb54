/*
 * Picks the records whose case list includes the given case, and shows them as cards under a row
 * of type tabs. The outer component reads the store and draws the header; the inner one narrows
 * the records twice, first by the type filter kept in the store, then by the tab, which is local
 * state. The tabs are counted after the first step, so each count equals the number of cards that
 * its tab shows.
 */
import { useMemo, useState } from 'react'
import { counted } from '@common/counted.ts'
import { Badge } from '@/core/ui'
import {
  EmptyStateArt,
  formatRecordDate,
  PanelMessage,
  PanelState,
  useRecordsStore,
  useSmartRecordsActions,
  VISIT_TYPES,
  type RecordView,
} from '../../kit'
import { joinWithDots } from '../labels'
import { Panel } from '../panel'
import { RecordCard } from './record-card'
import { TypeTabs, type TypeTab } from './type-tabs'

/** The records of one visit or episode. */
export function CareContextPanel({ caseId }: { caseId: string }) {
  const { ids, byId } = useRecordsStore(({ records }) => records)
  const careContext = useRecordsStore(({ cases }) => cases.byId.get(caseId))
  // A record can belong to several cases, so this tests membership. Filtering keeps the order of
  // the store's ids, which is also the order of the cards.
  const records = useMemo(
    () => ids.map((id) => byId.get(id)!).filter(({ cases }) => cases.includes(caseId)),
    [ids, byId, caseId],
  )
  if (records.length === 0)
    return (
      <PanelState
        art={<EmptyStateArt />}
        heading="No records"
        text="No records have been added to this care context."
      />
    )

  // The return above leaves at least one record here, so index 0 exists.
  const updated = formatRecordDate(records[0]!.createdAtEpoch)
  const typeCode = careContext?.typeCode
  return (
    <Panel
      title={careContext?.name ?? 'Untitled'}
      badge={
        typeCode && (
          <Badge tone="info">{VISIT_TYPES.find(({ value }) => value === typeCode)?.label ?? typeCode}</Badge>
        )
      }
      subLine={joinWithDots(updated && `Updated ${updated}`, counted(records.length, 'record'))}
    >
      <CareContextRecordList caseId={caseId} records={records} />
    </Panel>
  )
}

/**
 * Counts the records per type. Types a, b, a give All Records 3, a 2, b 1: a Map keeps a key's
 * first place when it is set again, so tabs follow the first appearance of their type. Without
 * records only All Records remains, with 0.
 */
function tabsOf(records: RecordView[]): TypeTab[] {
  const tabs = new Map<string, TypeTab>()
  for (const { typeCode, type } of records)
    tabs.set(typeCode, { typeCode, label: type, count: (tabs.get(typeCode)?.count ?? 0) + 1 })
  return [{ typeCode: null, label: 'All Records', count: records.length }, ...tabs.values()]
}

function CareContextRecordList({ caseId, records }: { caseId: string; records: RecordView[] }) {
  const { openSmartRecord } = useSmartRecordsActions()
  const types = useRecordsStore(({ filters }) => filters.types)
  // An empty filter lets all types pass.
  const passing = records.filter(({ typeCode }) => types.length === 0 || types.includes(typeCode))
  const tabs = tabsOf(passing)
  const [active, setActive] = useState<string | null>(null)
  // A change of the store's filter can take away the chosen tab. Setting state during the render
  // makes React render again at once, so the list doesn't stay empty behind a missing tab. It
  // can't loop, since the All Records tab has null as its type.
  if (!tabs.some(({ typeCode }) => typeCode === active)) setActive(null)
  const shown = passing.filter(({ typeCode }) => active === null || typeCode === active)
  return (
    <>
      <TypeTabs tabs={tabs} active={active} onSelect={setActive} />
      <div className="min-h-0 flex-1 space-y-2 overflow-y-auto px-4 pb-4 *:max-w-5xl">
        {shown.length === 0 && <PanelMessage>No records found.</PanelMessage>}
        {shown.map((record) => (
          <RecordCard key={record.id} record={record} onOpen={() => openSmartRecord(record.id, caseId)} />
        ))}
      </div>
    </>
  )
}
