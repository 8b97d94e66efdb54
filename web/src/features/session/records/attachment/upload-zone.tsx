/*
 * Takes one file by click or by drop and uploads it as an attachment. Both ways lead to `upload`,
 * which keeps the page from unloading, hands a success to `onUploaded` and shows an error under
 * the button. If the zone has left the page by then, the error goes through `tellDoctor` instead.
 * A newer choice in the same session makes an older result void.
 */
import { Upload } from 'lucide-react'
import { useState } from 'react'
import { tellDoctor } from '@/core/messages'
import { useFilePicker } from '@/core/platform'
import { keepPageDuring } from '@/core/request'
import { cn, Spinner, toast, useIsMounted } from '@/core/ui'
import { chooseAttachment, fileToastId, type ContextAttachment } from '../../context/context-links'
import { ACCEPTED_FILES, uploadAttachment } from './upload-attachment'

interface UploadZoneProps {
  sessionId: string
  bid: string
  patientOid: string
  onUploaded: (attachment: ContextAttachment) => void
}

/**
 * Shared by the button and the progress line, so the height stays the same when one replaces the
 * other.
 */
const frame =
  'flex h-22 w-full flex-col items-center justify-center gap-0.5 rounded-lg border border-dashed border-line-strong'

export function UploadZone({ sessionId, bid, patientOid, onUploaded }: UploadZoneProps) {
  const filePicker = useFilePicker()
  const isMounted = useIsMounted()
  const [state, setState] = useState<'idle' | 'dragging' | 'uploading'>('idle')
  const [error, setError] = useState('')

  async function upload(file: File | undefined): Promise<void> {
    // A drop of selected text, for example, carries no file, and the highlight from dragging must
    // still end.
    if (!file) return setState('idle')
    setError('')
    setState('uploading')
    // Registered before the upload starts, so that a choice made during it can outdate this one.
    const isLatestChoice = chooseAttachment(sessionId)
    const result = await keepPageDuring(() => uploadAttachment(file, { bid, patientId: patientOid }))
    setState('idle')
    // Discards an outdated error as well as an outdated success.
    if (!isLatestChoice()) return
    // A string is the error text. A success is reported even after unmounting, since the
    // attachment still belongs to the session.
    if (typeof result !== 'string') onUploaded(result)
    else if (isMounted()) setError(result)
    else tellDoctor({ sessionId, text: result, needsDoctor: true, id: fileToastId(sessionId) })
  }
  const pick = () =>
    filePicker.pickFiles({ accept: ACCEPTED_FILES }).then(
      ([file]) => upload(file),
      () => setError('Failed to upload file'),
    )

  if (state === 'uploading')
    return (
      <p role="status" className={cn(frame, 'flex-row gap-2 text-ink-soft')}>
        <Spinner />
        Uploading...
      </p>
    )
  return (
    <>
      <button
        type="button"
        className={cn(
          frame,
          'transition-colors *:pointer-events-none hover:bg-sunken',
          state === 'dragging' && 'border-primary bg-primary/5',
        )}
        onClick={() => void pick()}
        onDragOver={(event) => {
          // Browsers fire no drop event on an element that leaves the default of dragover in
          // place.
          event.preventDefault()
          event.stopPropagation()
          setState('dragging')
        }}
        onDragLeave={() => setState('idle')}
        onDrop={(event) => {
          // Keeps the browser from opening the dropped file in place of the page.
          event.preventDefault()
          const [file, another] = event.dataTransfer.files
          if (file && another) toast.warning(`Only one file can be added. ${file.name} was taken.`)
          void upload(file)
        }}
      >
        <Upload aria-hidden className="mb-1 size-4 text-ink-soft" />
        <span className="font-medium">Click to upload or drag and drop</span>
        <span className="text-xs text-ink-soft">PDF, JPG, PNG · max 10MB</span>
      </button>
      {error && (
        <p role="alert" className="mt-1.5 text-xs text-danger">
          {error}
        </p>
      )}
    </>
  )
}
