/*
 * Offers an attachment for a session, either as a new upload or as one of the patient's latest
 * records. The permission to upload and the presence of a patient decide which parts appear, and a
 * message takes their place when neither is there. The records are fetched when their list mounts,
 * and each becomes an option with an optional preview. An upload and a chosen record both end in
 * `onSelect`, and the choice comes back from the parent as `attachedId`.
 */
import { useQuery } from '@tanstack/react-query'
import { Eye } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, Dialog, DialogContent, DialogTrigger, formatDateTime, Hint, Spinner } from '@/core/ui'
import { useWorkspaceId } from '@/features/queue'
import { createRecordsClient, toEpochMs, type MedicalRecord } from '@/features/records/client'
import { ContextPickerHeader, ContextPickerOption } from '../../context/context-controls'
import type { ContextAttachment } from '../../context/context-links'
import { useRecordDocumentTypes } from '../use-record-document-types'
import { UploadZone } from './upload-zone'

interface AttachmentPickerPopoverProps {
  sessionId: string
  /** Empty without a patient. */
  patientOid: string
  /**
   * The document id of the record to show as linked. Undefined marks none.
   */
  attachedId: string | undefined
  onSelect: (item: ContextAttachment) => void
}

/**
 * Sent as the limit of the query, so the service's answer is not cut here.
 */
const OFFERED = 5

/** A file to upload now, or one of the patient's latest records. */
export function AttachmentPickerPopover(props: AttachmentPickerPopoverProps) {
  const { sessionId, patientOid, onSelect } = props
  const bid = useWorkspaceId()
  const { documentTypes, allowUpload } = useRecordDocumentTypes()
  // `||` also replaces an empty display name, not just a type that is missing from the list.
  const nameOf = ({ document_type }: MedicalRecord) =>
    documentTypes.find(({ id }) => id === document_type)?.display_name || 'Untitled document'
  return (
    <>
      <ContextPickerHeader title="Add an attachment" />
      {allowUpload && (
        <UploadZone sessionId={sessionId} bid={bid} patientOid={patientOid} onUploaded={onSelect} />
      )}
      {allowUpload && patientOid && (
        <p className="my-2 flex items-center gap-2 text-xs text-ink-faint before:flex-1 before:border-t after:flex-1 after:border-t">
          or select from records
        </p>
      )}
      {patientOid && <RecentRecords {...props} bid={bid} nameOf={nameOf} />}
      {!allowUpload && !patientOid && <Message>Add a patient to this session first</Message>}
    </>
  )
}

/**
 * The status role lets a screen reader announce the change from loading to a failure or an empty
 * list.
 */
const Message = ({ children }: { children: ReactNode }) => (
  <p role="status" className="flex items-center justify-center gap-2 py-4 text-xs text-ink-soft">
    {children}
  </p>
)

/**
 * Mounted only with a patient, so the query needs no check for an empty id.
 */
function RecentRecords(
  props: AttachmentPickerPopoverProps & { bid: string; nameOf: (record: MedicalRecord) => string },
) {
  const { bid, patientOid: patientId, attachedId, nameOf, onSelect } = props
  // `gcTime: 0` drops the list once the picker closes, so opening it again fetches anew. With
  // `retry: false` a failure shows at once, and the doctor decides whether to try again.
  const {
    data: records,
    isFetching,
    refetch,
  } = useQuery({
    queryKey: ['attachable-records', bid, patientId],
    queryFn: () =>
      createRecordsClient().listDocuments({ bid, patientId, preferenceType: 'HTML', limit: OFFERED }),
    gcTime: 0,
    retry: false,
    // The client reads from its own cache when offline.
    networkMode: 'always',
  })
  // Asks whether a fetch is running rather than whether there was an error, so "Try again" brings
  // the spinner back. Records that were loaded once stay on screen if a later fetch fails.
  if (!records)
    return isFetching ? (
      <Message>
        <Spinner />
        <span className="sr-only">Loading</span>
      </Message>
    ) : (
      <Message>
        Could not load the records.
        <Button variant="link" size="sm" onClick={() => void refetch()}>
          Try again
        </Button>
      </Message>
    )
  if (records.length === 0) return <Message>No documents found</Message>
  return (
    <div role="radiogroup" aria-label="Records" className="-mx-1">
      {records.map((record) => (
        <RecordAttachmentOption
          key={record.document_id}
          record={record}
          name={nameOf(record)}
          isAttached={record.document_id === attachedId}
          onSelect={onSelect}
        />
      ))}
    </div>
  )
}

interface RecordAttachmentOptionProps extends Pick<AttachmentPickerPopoverProps, 'onSelect'> {
  record: MedicalRecord
  /**
   * Serves as the option's title and the preview's, and is passed on as the attachment's name.
   */
  name: string
  isAttached: boolean
}

/**
 * The preview button sits beside the option, not inside it, so looking at a thumbnail does not
 * select the record.
 */
function RecordAttachmentOption({ record, name, isAttached, onSelect }: RecordAttachmentOptionProps) {
  const { document_id: documentId, metadata, upload_date } = record
  // The document's own date goes before the day of upload. Without a usable time the detail stays
  // empty, since `toISOString` throws for an invalid date.
  const time = toEpochMs(metadata?.document_date || upload_date)
  return (
    <div className="flex items-center gap-1">
      <ContextPickerOption
        title={name}
        detail={time ? formatDateTime(new Date(time).toISOString()).date : ''}
        isLinked={isAttached}
        onSelect={() => onSelect({ documentId, name })}
      />
      {metadata?.thumbnail && (
        <Dialog>
          <Hint text="Preview">
            <DialogTrigger asChild>
              <Button variant="quiet" size="icon-sm" aria-label="Preview">
                <Eye />
              </Button>
            </DialogTrigger>
          </Hint>
          <DialogContent title={name} size="sm">
            <img
              src={metadata.thumbnail}
              alt="Document preview"
              className="mx-auto max-h-[70vh] max-w-100 rounded-md border"
            />
          </DialogContent>
        </Dialog>
      )}
    </div>
  )
}
