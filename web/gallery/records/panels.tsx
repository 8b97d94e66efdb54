/**
 * `?screen=record&id=sample-lab-report-1` shows a sample record as it was uploaded; with `&vital=Haemoglobin-0`, the
 * history of one of its vitals. The ids are in dev/services/sample/records.
 */
import { useState } from 'react'
import { toast } from '@/core/ui'
import {
  OriginalRecordPanel,
  SmartRecordsActionsContext,
  VitalHistoryPanel,
  type SmartRecordsActions,
} from '@/features/records/kit'
import { SamplePatient } from './sample-patient'

const query = new URLSearchParams(window.location.search)
/**
 * What the address asks for, kept as the place to return to. Without `vital` the id is null and
 * the record itself is shown.
 */
const first = { recordId: query.get('id') ?? 'sample-lab-report-1', vitalId: query.get('vital') }
const ignore = () => {}

export function RecordPanelScreen() {
  const [{ recordId, vitalId }, show] = useState(first)
  // Held in state without a setter, so the context value stays the same object across renders. Its
  // callbacks may close over `show` and `first` because neither changes.
  const [actions] = useState<SmartRecordsActions>({
    hasCopyToNote: true,
    hideOpenInNewTab: false,
    onCopyToNote: (text) => toast.success(text),
    onToast: (message, kind) => (kind === 'error' ? toast.error(message) : toast.success(message)),
    // Clearing the vital is what switches from the history to the record panel.
    openOriginal: (id) => show({ recordId: id, vitalId: null }),
    // After `&vital=Haemoglobin-0` this leads back to that history, not to a list.
    back: () => show(first),
    selectRecord: ignore,
    openSmartRecord: ignore,
    openHistory: ignore,
    replaceOriginal: ignore,
    requestDelete: ignore,
  })
  return (
    <SamplePatient>
      <SmartRecordsActionsContext value={actions}>
        <div className="flex h-dvh bg-surface">
          {vitalId ? (
            <VitalHistoryPanel recordId={recordId} vitalId={vitalId} />
          ) : (
            <OriginalRecordPanel recordId={recordId} onBack={actions.back} />
          )}
        </div>
      </SmartRecordsActionsContext>
    </SamplePatient>
  )
}
