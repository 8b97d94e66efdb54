/*
 * Decides how a loaded record is shown. A scribe note that the host can render comes first, then
 * sections converted from a FHIR bundle, then the vitals of a smart record, and last the plain
 * files. When the host reports that it can't show the note, local state records this and the same
 * render path falls through to the next form.
 */
import { useCallback, useMemo, useState } from 'react'
import { Spinner } from '@/core/ui'
import { fhirBundleToSections, type PrescriptionSection } from '../../fhir'
import {
  formatRecordDate,
  PanelState,
  useRecord,
  useRecordDetail,
  useRetry,
  useSdk,
  useSmartRecordsActions,
} from '../../kit'
import { VitalsSummaryPanel } from '../vitals/vitals-summary-panel'
import { DocumentPreviewPanel } from './document-preview-panel'
import { PrescriptionSectionsPanel, ScribeDocumentPanel } from './section-panels'

interface RecordPanelProps {
  recordId: string
  caseId?: string
  onBack?: () => void
}

/** One record, in the richest form that it has. Key it by the record. */
export function RecordPanel({ recordId, caseId, onBack }: RecordPanelProps) {
  const { labelOf } = useSdk()
  const actions = useSmartRecordsActions<PrescriptionSection>()
  const record = useRecord(recordId)
  const detail = useRecordDetail(recordId)
  // Null while the note is not known to be unavailable. The reason matters for retrying: only
  // "error" is cleared again.
  const [unavailable, setUnavailable] = useState<{ reason?: string } | null>(null)
  // Keeps one identity across renders, because it is handed to the host's renderer.
  const onUnavailable = useCallback((reason?: string) => setUnavailable({ reason }), [])
  // One that doesn't exist stays away.
  useRetry(() => unavailable?.reason === 'error' && setUnavailable(null))

  const source = record?.source ?? detail.source
  // Needs all three: a scribe source, no report of unavailability, and a host that supplies a
  // renderer.
  const renderNote = source === 'scribe' && !unavailable ? actions.renderScribeDocument : undefined
  // Skips the conversion while the note is shown; once the note is unavailable, the bundle is used
  // if there is one.
  const bundle = renderNote ? null : detail.fhirBundle
  // Converting again on each render would give the sections new identities and defeat the memoised
  // cards.
  const conversion = useMemo(() => bundle && fhirBundleToSections(bundle), [bundle])

  // Stands below the hooks, since React needs the same hooks to run on every render.
  if (detail.status === 'loading')
    return (
      <PanelState
        art={<Spinner className="size-11 text-primary" />}
        heading="Loading record..."
        text="Fetching the record details"
      />
    )

  const { attachToContext, openOriginal } = actions
  const typeCode = record?.typeCode ?? ''
  // What both section panels take. Handlers are undefined where the record has no files or the
  // host can't attach, and the panels then leave out their buttons.
  const shared = {
    title: labelOf(typeCode),
    date: formatRecordDate(record?.createdAtEpoch ?? 0),
    typeCode,
    source,
    onBack,
    onViewOriginal:
      detail.files.length > 0 ? () => openOriginal(recordId, 'smart', undefined, caseId) : undefined,
    // The service attaches a structured record as a visit, under the record's own id.
    onAttach: attachToContext && ((name: string) => attachToContext(recordId, name, recordId)),
  }
  if (renderNote)
    return (
      <ScribeDocumentPanel
        key={record?.revision}
        {...shared}
        recordId={recordId}
        renderDocument={renderNote}
        onUnavailable={onUnavailable}
      />
    )
  if (conversion)
    return (
      <PrescriptionSectionsPanel
        {...shared}
        conversion={conversion}
        onCopySections={actions.onCopyPrescriptionSections}
      />
    )
  // The vitals panel needs the record itself, so a record missing from the store goes on to the
  // file preview.
  if (record?.isSmart) return <VitalsSummaryPanel record={record} caseId={caseId} onBack={onBack} />
  return <DocumentPreviewPanel recordId={recordId} preview={detail} onBack={onBack} />
}
