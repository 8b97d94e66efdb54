/*
 * Lets the user choose one audio file by click or by drop, and shows the chosen file with a button
 * to remove it. The caller owns the file. Both ways in go through pick, which hands accepted files
 * to onFileChange and keeps only the rejection flag here.
 */
import { FileAudio, Upload, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button, cn } from '@/core/ui'
import { isAcceptedAudio } from './uploads'

interface UploadVoiceStepProps {
  file: File | null
  onFileChange: (file: File | null) => void
  isLoading: boolean
  /** The reason is shown below. */
  hasFailed: boolean
}

/**
 * Filters the file chooser only. Dropped files bypass it, so pick tests every file with
 * isAcceptedAudio, whose lists are wider and also take .ogg.
 */
const PICKER_FILTER = '.mp3,.mp4,.m4a,.wav,audio/mpeg,audio/mp4,audio/wav,video/mp4'

export function UploadVoiceStep({ file, onFileChange, isLoading, hasFailed }: UploadVoiceStepProps) {
  // The input is hidden, so the dashed button opens its chooser through this ref.
  const picker = useRef<HTMLInputElement>(null)
  const [isRejected, setIsRejected] = useState(false)

  const pick = (picked: File | undefined) => {
    // Neither the drop area nor the input is disabled during a send, so a late file is turned away
    // here.
    if (isLoading) return
    // A call without a file clears an earlier rejection. A 'notes.pdf' of type application/pdf
    // sets the flag and does not reach onFileChange, so the caller's file stays as it was.
    setIsRejected(picked !== undefined && !isAcceptedAudio(picked))
    if (picked && isAcceptedAudio(picked)) onFileChange(picked)
  }

  return (
    <>
      {file ? (
        <div
          className={cn('flex items-center gap-3 rounded-lg border bg-sunken p-4', isLoading && 'opacity-60')}
        >
          <FileAudio aria-hidden className="size-6 shrink-0 text-foreground-primary-default" />
          <div className="min-w-0 flex-1">
            <p className="truncate font-medium">{file.name}</p>
            {!hasFailed && <p className="text-xs text-success">File uploaded successfully.</p>}
          </div>
          <Button
            variant="quiet"
            size="icon-sm"
            aria-label="Remove file"
            disabled={isLoading}
            onClick={() => onFileChange(null)}
          >
            <X />
          </Button>
        </div>
      ) : (
        <button
          type="button"
          onClick={() => picker.current?.click()}
          onDragOver={(event) => event.preventDefault()}
          onDrop={(event) => {
            // Without this the browser would handle the drop itself and could open the file in
            // place of the page. Of several dropped files the first is used.
            event.preventDefault()
            pick(event.dataTransfer.files[0])
          }}
          className="flex flex-col items-center gap-1 rounded-lg border border-dashed border-line-strong py-10 transition-colors hover:bg-sunken"
        >
          <Upload aria-hidden className="mb-2 size-6 text-foreground-primary-default" />
          <span className="font-medium">Click to upload or drag and drop</span>
          <span className="text-xs text-ink-faint">.mp3, .m4a, .wav</span>
        </button>
      )}
      <input
        ref={picker}
        type="file"
        hidden
        accept={PICKER_FILTER}
        onChange={({ target }) => {
          // Has to run before the reset below, which empties target.files.
          pick(target.files?.[0])
          // So that the same file can be picked again.
          target.value = ''
        }}
      />
      {isRejected && (
        <p role="alert" className="text-danger">
          Invalid file type. Supported: MP3, MP4, M4A, WAV.
        </p>
      )}
    </>
  )
}
