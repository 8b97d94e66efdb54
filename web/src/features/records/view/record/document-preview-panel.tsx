/*
 * Frames the preview of a record's files. The preview reports whether it can be shown, and that
 * state is passed to the file actions in the header, so the two agree.
 */
import {
  formatRecordDate,
  RecordFileActions,
  RecordPreview,
  usePreviewUnavailable,
  useRecord,
  type RecordDetail,
} from '../../kit'
import { Panel } from '../panel'

interface DocumentPreviewPanelProps {
  recordId: string
  preview: RecordDetail
  onBack?: () => void
}

/** A record that has nothing but its files. */
export function DocumentPreviewPanel({ recordId, preview, onBack }: DocumentPreviewPanelProps) {
  // The store may not have the record; the defaults let the panel render without it.
  const { title = '', createdAtEpoch = 0 } = useRecord(recordId) ?? {}
  const [isUnavailable, setUnavailable] = usePreviewUnavailable(recordId)
  return (
    <Panel
      title={title}
      subLine={formatRecordDate(createdAtEpoch)}
      actions={<RecordFileActions detail={preview} isUnavailable={isUnavailable} />}
      onBack={onBack}
    >
      <RecordPreview detail={preview} title={title} onUnavailableChange={setUnavailable} />
    </Panel>
  )
}
