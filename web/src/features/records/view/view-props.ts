import type { PrescriptionSection } from '../fhir'
import type { RecordUploadRequest, SmartRecordsActions } from '../kit'
import type { MainView } from './state/use-view-stack'

export type ViewActions = SmartRecordsActions<PrescriptionSection>

type HostActions = Pick<
  ViewActions,
  | 'onCopyToNote'
  | 'onCopyPrescriptionSections'
  | 'onCopyVitalsToNote'
  | 'onToast'
  | 'hideOpenInNewTab'
  | 'renderScribeDocument'
>

/** An action whose callback is absent is not offered. */
export interface SmartRecordsViewProps extends Partial<HostActions> {
  className?: string
  /** Shown while the records load. */
  patientName?: string
  allowUpload?: boolean
  /** Without it the view opens the original itself. */
  onViewOriginalRecord?: (recordId: string) => void
  onAddToContext?: (items: { documentId: string; name: string; visitId?: string }[]) => void
  /** Called after a record was deleted. */
  onDeleteRecord?: (recordId: string) => unknown
  /** Without it the view uploads the files itself. */
  onUploadFiles?: (entries: RecordUploadRequest[]) => Promise<unknown>
  onViewChange?: (view: MainView) => void
}
