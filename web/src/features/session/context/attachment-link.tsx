import { useState, type DragEvent } from 'react'
import { tellDoctor } from '@/core/messages'
import { sessionOf } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { Popover, PopoverAnchor, toast } from '@/core/ui'
import { AttachmentPickerPopover } from '../records/attachment/attachment-picker-popover'
import { ContextActionButton, ContextChip, ContextPicker } from './context-controls'
import {
  fileToastId,
  handleRemoveAttachment,
  handleReplaceAttachment,
  useSessionContextLinks,
  type ContextAttachment,
} from './context-links'

/** Only the upload zone accepts a file. If one is dropped elsewhere, the browser would navigate to it. */
function refuseDrop(event: DragEvent): void {
  event.preventDefault()
  event.dataTransfer.dropEffect = 'none'
}

/** The toolbar's link to a file or to one of the patient's records. It is keyed by the patient. */
export function AttachmentLink({ sessionId, patientOid }: { sessionId: string; patientOid: string }) {
  const { attachedDocument } = useSessionContextLinks(sessionId)
  const [isOpen, setOpen] = useState(false)

  async function attach(item: ContextAttachment): Promise<void> {
    setOpen(false)
    // An upload may end after the session was given another patient. One that began without a patient stays.
    if (patientOid && sessionOf(sessionId)?.patient_details?.oid !== patientOid) return
    const result = await handleReplaceAttachment(sessionId, { ...item, patientOid })
    if (result.outcome !== 'failed') return toast.dismiss(fileToastId(sessionId))
    tellDoctor({ sessionId, text: result.message, needsDoctor: true, id: fileToastId(sessionId) })
  }
  async function remove(): Promise<void> {
    telemetry.log({ name: 'remove_attachment_from_context_clicked', properties: { session_id: sessionId } })
    const error = await handleRemoveAttachment(sessionId)
    if (error) tellDoctor({ sessionId, text: error })
  }

  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverAnchor className="flex min-w-0">
        {attachedDocument ? (
          <ContextChip
            kind="file"
            label={attachedDocument.name}
            isActive={isOpen}
            onReplace={() => setOpen(true)}
            onRemove={() => void remove()}
          />
        ) : (
          <ContextActionButton
            kind="file"
            label="Add attachment"
            isActive={isOpen}
            onClick={() => setOpen(true)}
          />
        )}
      </PopoverAnchor>
      <ContextPicker
        aria-label="Add an attachment"
        className="max-h-(--radix-popover-content-available-height) overflow-y-auto"
        onDragOver={refuseDrop}
        onDrop={refuseDrop}
      >
        <AttachmentPickerPopover
          sessionId={sessionId}
          patientOid={patientOid}
          attachedId={attachedDocument?.documentId}
          onSelect={(item) => void attach(item)}
        />
      </ContextPicker>
    </Popover>
  )
}
