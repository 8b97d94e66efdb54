/** The large components. Each is loaded on first use, and shows nothing until then. */
import { onDemand } from '@/core/ui'

export const VitalHistoryPanel = onDemand(
  async () => (await import('./panels/vital-history-panel')).VitalHistoryPanel,
)
export const OriginalRecordPanel = onDemand(
  async () => (await import('./panels/original-record-panel')).OriginalRecordPanel,
)
export const SmartUploadModal = onDemand(async () => (await import('./panels/upload-modal')).SmartUploadModal)
export const DeleteConfirmModal = onDemand(
  async () => (await import('./pieces/delete-confirm-modal')).DeleteConfirmModal,
)
