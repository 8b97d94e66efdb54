/*
 * Asks for confirmation, then deletes the record on the server, takes it out of the store and
 * tells the parent, in that order. The store's set of pending ids marks a running deletion, and
 * the dialog reads its busy state from there.
 */
import {
  DeleteConfirmModal,
  getRecordsClient,
  useRecord,
  useRecordPatientId,
  useRecordsStore,
  useSdk,
} from '../kit'

interface DeleteRecordDialogProps {
  recordId: string
  container: HTMLElement | null
  onDeleted: () => void
  onCancel: () => void
}

/** Stays open when the deletion fails. */
export function DeleteRecordDialog({ recordId, container, onDeleted, onCancel }: DeleteRecordDialogProps) {
  const { bid, store } = useSdk()
  const record = useRecord(recordId)
  const patientId = useRecordPatientId(recordId)
  const isDeleting = useRecordsStore(({ records }) => records.pendingIds.has(recordId))

  async function deleteRecord(): Promise<void> {
    const { records } = store.getState()
    // Reads the current state, not that of the last render, so a second confirmation before the
    // next render starts no second request.
    if (records.pendingIds.has(recordId)) return
    records.markPending(recordId)
    try {
      await getRecordsClient().deleteDocument({ documentId: recordId, bid, patientId })
      // Reached only when the request succeeded; a failure skips this and the callback, so the
      // record stays listed.
      records.remove(recordId)
      onDeleted()
    } finally {
      // Runs after a failure too, or the id would stay pending and block another try.
      records.unmarkPending(recordId)
    }
  }

  return (
    record && (
      <DeleteConfirmModal
        recordLabel={record.title}
        deleting={isDeleting}
        container={container}
        onConfirm={() => void deleteRecord().catch(console.error)}
        onCancel={onCancel}
      />
    )
  )
}
