/*
 * Picked or dropped files become entries in the modal's state, each edited through its own form,
 * and are handed to the owner as upload requests. Both ways in go through the same merge, which
 * ignores a file that is already listed. The upload button stays disabled until each entry has a
 * type and a date that parses, and the conversion to requests relies on that.
 */
import { FileText, Plus, Trash2, Upload } from 'lucide-react'
import { useRef, useState, type DragEvent } from 'react'
import { Button, cn, Dialog, DialogContent, Field, Input } from '@/core/ui'
import { useSdk } from '../binding/sdk-context'
import { CasePicker } from '../controls/case-picker'
import { IconButton } from '../controls/icon-button'
import { PresetSelect } from '../controls/selects'
import { Typography } from '../controls/typography'
import { parseDateText, todayIsoDate } from '../model/dates'
import { fileIdentityKey, formatFileSize } from '../model/files'
import { ACCEPTED_UPLOAD_TYPES } from '../model/tables'

export interface RecordUploadRequest {
  file: File
  documentName: string
  documentType: string
  /** The start of the chosen day. */
  documentDateMs: number
  /**
   * Null when no care context was chosen. Unlike the type and date, it isn't required.
   */
  careContextId: string | null
}

interface SmartUploadModalProps {
  onUpload: (requests: RecordUploadRequest[]) => unknown
  onClose: () => void
}

interface UploadFileEntry extends Omit<RecordUploadRequest, 'documentDateMs'> {
  /** Equal for a file that is picked twice. */
  id: string
  /**
   * The text of the date field, which is empty while the date is cleared. It becomes a time only
   * on upload.
   */
  date: string
}

/**
 * Returns a new array and leaves the given one alone, as a state update needs.
 */
function withFiles(entries: UploadFileEntry[], files: File[]): UploadFileEntry[] {
  // A Map keeps insertion order, so entries stay where they are and new files go to the end.
  const byId = new Map(entries.map((entry) => [entry.id, entry]))
  for (const file of files) {
    const id = fileIdentityKey(file)
    // Removes the last extension only: "report.final.pdf" becomes "report.final". A name such as
    // ".pdf" would be left empty, so it is kept whole.
    const documentName = file.name.replace(/\.[^.]+$/, '') || file.name
    // A file that is already listed keeps its entry, with the type, date and care context chosen
    // so far.
    if (!byId.has(id))
      byId.set(id, { id, file, documentName, documentType: '', date: todayIsoDate(), careContextId: null })
  }
  return [...byId.values()]
}

/**
 * The `!` holds because `upload` is reachable only through the button that `isComplete` enables,
 * and that checks each date with the same parser.
 */
const toRequest = ({ file, documentName, documentType, date, careContextId }: UploadFileEntry) => ({
  file,
  documentName,
  documentType,
  documentDateMs: parseDateText(date)!,
  careContextId,
})

/** Collects files with their type, date and care context. Its owner uploads them. Open while it is mounted. */
export function SmartUploadModal({ onUpload, onClose }: SmartUploadModalProps) {
  const [entries, setEntries] = useState<UploadFileEntry[]>([])
  const [isDragging, setDragging] = useState(false)
  const chooser = useRef<HTMLInputElement>(null)
  // The file input is hidden, so the visible buttons open its chooser through this.
  const browse = () => chooser.current?.click()
  // `every` is true for an empty list, hence the length check.
  const isComplete =
    entries.length > 0 && entries.every((one) => one.documentType && parseDateText(one.date) !== null)

  function add(list: FileList | null) {
    // Copied at once, because a FileList is live: the change handler resets the input right after
    // this call, and the state updater may run later than that.
    const files = Array.from(list ?? [])
    // Merging into the latest state keeps two quick drops from overwriting each other.
    setEntries((before) => withFiles(before, files))
  }
  function upload() {
    // Closing first is fine for the data: `entries` is held by this closure, so the requests can
    // still be built when the owner unmounts the modal.
    onClose()
    onUpload(entries.map(toRequest))
  }
  const dropTarget = {
    onDragOver: (event: DragEvent) => {
      // Without this the browser refuses the drop and `onDrop` never fires.
      event.preventDefault()
      setDragging(true)
    },
    onDragLeave: (event: DragEvent) => {
      // Moving between children also fires dragleave. `relatedTarget` is the element being
      // entered, so the highlight ends only when that lies outside the dialog, or is null as when
      // the pointer leaves the window.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDragging(false)
    },
    onDrop: (event: DragEvent) => {
      // Keeps the browser from opening the dropped file in place of the page.
      event.preventDefault()
      setDragging(false)
      add(event.dataTransfer.files)
    },
  }

  const footer = (
    <>
      {entries.length > 0 && (
        <div className="mr-auto flex items-center gap-3">
          <Button variant="outline" onClick={browse}>
            <Plus aria-hidden />
            Add more
          </Button>
          <Typography variant="hint">Click to add more</Typography>
        </div>
      )}
      <Button disabled={!isComplete} onClick={upload}>
        <Upload aria-hidden />
        Upload
      </Button>
    </>
  )
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        aria-modal
        size="lg"
        title="Upload a new record"
        description="Add a document or photo to this patient's medical records."
        className={cn('min-h-56 space-y-3 transition-colors', isDragging && 'bg-primary/5')}
        footer={footer}
        {...dropTarget}
      >
        <input
          ref={chooser}
          hidden
          multiple
          type="file"
          accept={ACCEPTED_UPLOAD_TYPES}
          onChange={({ target }) => {
            // Must run before the reset below, which empties the list of files.
            add(target.files)
            // Otherwise choosing the same file again would fire no event.
            target.value = ''
          }}
        />
        {entries.length === 0 && (
          <button
            type="button"
            onClick={browse}
            className={cn(
              'flex h-50 w-full flex-col items-center justify-center gap-1 rounded-lg border border-dashed hover:bg-sunken',
              isDragging ? 'border-primary' : 'border-line-strong',
            )}
          >
            <Upload aria-hidden className="mb-2 size-6 text-primary" />
            <span className="font-medium">Drop files here or click to browse</span>
            <Typography variant="hint">
              PDF, JPG, PNG · up to 25 MB each · multiple files supported
            </Typography>
          </button>
        )}
        {entries.map((entry) => (
          <EntryForm
            key={entry.id}
            entry={entry}
            onChange={(fields) =>
              setEntries((before) => before.map((one) => (one.id === entry.id ? { ...one, ...fields } : one)))
            }
            onRemove={() => setEntries((before) => before.filter(({ id }) => id !== entry.id))}
          />
        ))}
      </DialogContent>
    </Dialog>
  )
}

interface EntryFormProps {
  entry: UploadFileEntry
  /**
   * Takes just the changed fields. The modal merges them into the entry with this id, so the
   * others stay as they were.
   */
  onChange: (fields: Partial<UploadFileEntry>) => void
  onRemove: () => void
}

/**
 * Holds no state of its own: values come from the entry, and each change goes up to the modal,
 * whose upload check therefore sees it at once. Type choices come from the SDK's list for the
 * business, and the date field offers no day after today.
 */
function EntryForm({ entry, onChange, onRemove }: EntryFormProps) {
  const { documentTypes } = useSdk()
  const { file, documentName, documentType, date, careContextId } = entry
  return (
    <div role="group" aria-label={file.name} className="rounded-lg border p-3">
      <div className="flex items-center gap-3">
        <FileText aria-hidden className="size-5 shrink-0 text-ink-soft" />
        <div className="flex min-w-0 flex-1 flex-col">
          <Typography variant="subheading" className="truncate">
            {documentName}
          </Typography>
          <Typography variant="caption" className="truncate">
            {file.name} · {formatFileSize(file.size)}
          </Typography>
        </div>
        <IconButton icon={<Trash2 />} label="Remove record" variant="ghost" size="sm" onClick={onRemove} />
      </div>
      <div className="mt-3 grid grid-cols-3 gap-3">
        <Field label="Document type" required>
          {({ id }) => (
            <PresetSelect
              id={id}
              value={documentType}
              options={documentTypes.map((type) => ({ value: type.id, label: type.display_name }))}
              placeholder="Select type"
              active={documentType !== ''}
              onChange={(type) => onChange({ documentType: type })}
            />
          )}
        </Field>
        <Field label="Investigation date" required>
          {({ id }) => (
            <Input
              id={id}
              type="date"
              value={date}
              max={todayIsoDate()}
              onChange={(event) => onChange({ date: event.target.value })}
            />
          )}
        </Field>
        <Field label="Care context">
          {({ id }) => (
            <CasePicker id={id} selected={careContextId} onChange={(id) => onChange({ careContextId: id })} />
          )}
        </Field>
      </div>
    </div>
  )
}
