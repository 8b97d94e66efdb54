/*
 * Frames one report's vitals with a title, a sub-line and the way to its original. The table is
 * looked up by the record's id, and its status decides between a busy message, an error, a note
 * that there is nothing, and the rows.
 */
import {
  formatRecordDate,
  PanelMessage,
  useRecordsStore,
  useSmartRecordsActions,
  useSmartTable,
  type RecordView,
} from '../../kit'
import { joinWithDots } from '../labels'
import { Panel } from '../panel'
import { VitalsSummaryTable } from './vitals-summary-table'

interface VitalsSummaryPanelProps {
  record: RecordView
  /**
   * Names the case in the sub-line, and is passed on to the original and the table.
   */
  caseId?: string
  onBack?: () => void
}

/** A smart report's vitals, each beside the patient's last readings of it. */
export function VitalsSummaryPanel({ record, caseId, onBack }: VitalsSummaryPanelProps) {
  const { id, title, createdAtEpoch, totalVitals } = record
  const { openOriginal } = useSmartRecordsActions()
  // With a name the sub-line is case and date. Otherwise it is the date and the number of vitals,
  // which is left out at 0.
  const caseName = useRecordsStore(({ cases }) => cases.byId.get(caseId ?? '')?.name)
  const { status, table } = useSmartTable(id)
  const date = formatRecordDate(createdAtEpoch)
  return (
    <Panel
      title={title}
      subLine={
        caseName
          ? joinWithDots(caseName, date)
          : joinWithDots(date, totalVitals > 0 && `${totalVitals} vitals`)
      }
      onBack={onBack}
      onViewOriginal={() => openOriginal(id, 'smart', undefined, caseId)}
    >
      {status === 'loading' && <PanelMessage busy>Building vitals summary…</PanelMessage>}
      {status === 'error' && <PanelMessage>Couldn't load vitals summary.</PanelMessage>}
      {status === 'loaded' && table.rows.length === 0 && <PanelMessage>No vitals to show.</PanelMessage>}
      {status === 'loaded' && table.rows.length > 0 && (
        <VitalsSummaryTable recordId={id} caseId={caseId} rows={table.rows} />
      )}
    </Panel>
  )
}
