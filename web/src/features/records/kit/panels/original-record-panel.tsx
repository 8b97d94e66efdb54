/*
 * The header shows the record's title and date with the actions for its file, above a preview that
 * may share the space with the smart report. One loaded detail feeds both the actions and the
 * preview, and the preview tells the header through shared state when it can't be shown. The body
 * is keyed by record id, so another record starts with a fresh preview, search and selection.
 */
import { useRecord } from '../binding/sdk-context'
import { Typography } from '../controls/typography'
import { formatRecordDate } from '../model/dates'
import { BackButton } from '../pieces/back-button'
import { useRecordDetail } from '../smart/use-record-detail'
import { RecordFileActions, RecordPreview, usePreviewUnavailable } from '../viewer/record-preview'
import { SmartReportPanel } from './smart-report-panel'

interface OriginalRecordPanelProps {
  recordId: string
  onBack: () => void
}

/** A record as it was uploaded and, for a smart one, the vitals read from it. */
export function OriginalRecordPanel({ recordId, onBack }: OriginalRecordPanelProps) {
  // May be undefined, in which case the header has no title and the preview gets an empty one.
  const record = useRecord(recordId)
  const detail = useRecordDetail(recordId)
  const [isUnavailable, setUnavailable] = usePreviewUnavailable(recordId)
  // The report stands beside the preview only once files have arrived, and not when the detail
  // holds a FHIR bundle.
  const isSplit = record?.isSmart && detail.files.length > 0 && !detail.fhirBundle
  return (
    <section className="flex size-full min-h-0 min-w-0 flex-1 flex-col">
      <header className="flex min-h-13 shrink-0 items-center gap-2 border-b px-4 py-1.5">
        <BackButton onClick={onBack} />
        <div className="flex min-w-0 flex-1 flex-col">
          {record && (
            <>
              <Typography variant="subheading" as="h2" className="truncate">
                {record.title}
              </Typography>
              <Typography variant="caption">{formatRecordDate(record.createdAtEpoch)}</Typography>
            </>
          )}
        </div>
        <RecordFileActions detail={detail} isUnavailable={isUnavailable} />
      </header>
      <div key={recordId} className="flex min-h-0 flex-1">
        <RecordPreview detail={detail} title={record?.title ?? ''} onUnavailableChange={setUnavailable} />
        {isSplit && <SmartReportPanel recordId={recordId} />}
      </div>
    </section>
  )
}
