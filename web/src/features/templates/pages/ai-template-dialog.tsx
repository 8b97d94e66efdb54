/*
 * Handles the input, progress and failures of one template generation. A picked or dropped file
 * goes from DropArea to changeFile, which checks it, while pasted text is held as typed; generate
 * then sends what there is through the SDK. On success the dialog resets itself, the result
 * becomes the current template draft and the edit route opens. Warnings live in the app-wide store
 * under the screen name 'template', so they are cleared before each new attempt, on closing and on
 * unmounting.
 */
import { FileImage, FileText, FolderOpen, Upload, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { GENERIC_ERROR } from '@/core/app-constants'
import { withAuthRetry } from '@/core/request'
import { useAppStore } from '@/core/store'
import {
  Button,
  ButtonWrapper,
  cn,
  Dialog,
  DialogContent,
  Field,
  GlobalWarningBanner,
  Textarea,
  useIsMounted,
} from '@/core/ui'
import { getSDK } from '@/features/recording/engine'
import { EDIT_ROUTE } from './routes'
import { keepTemplateDraft, openTemplate } from './template-draft'
import { sizeText, TEMPLATE_FILE_EXTENSIONS, templateFileProblem } from './template-file'

const warn = (message: string) => useAppStore.getState().setWarningInfo({ message, screen: 'template' })

function clearWarning(): void {
  const { warningScreen, clearWarningInfo } = useAppStore.getState()
  // The store holds warnings for other screens too, and those must stay.
  if (warningScreen === 'template') clearWarningInfo()
}

/** Asks the service to generate a template from a file or from pasted text, and opens it in the editor. */
export function AiTemplateDialog({
  open,
  onOpenChange,
}: {
  open: boolean
  onOpenChange: (open: boolean) => void
}) {
  const navigate = useNavigate()
  const isMounted = useIsMounted()
  const hasWarning = useAppStore((state) => state.warningScreen === 'template')
  const [file, setFile] = useState<File>()
  const [text, setText] = useState('')
  const [isRunning, setIsRunning] = useState(false)
  /** Aborted when the dialog closes, which may then be opened for another template. */
  const running = useRef(new AbortController())
  // Passes clearWarning as the cleanup, so it runs on unmounting and a warning does not outlive
  // the dialog.
  useEffect(() => clearWarning, [])

  function close() {
    // Makes a running generate drop its result. The signal is not handed to the request, which
    // runs on to its end.
    running.current.abort()
    setIsRunning(false)
    setFile(undefined)
    setText('')
    clearWarning()
    onOpenChange(false)
  }

  function changeFile(next: File | undefined) {
    clearWarning()
    // `next` is undefined when the file is removed; there is then no problem to report and the
    // file is cleared. A file that fails the check leaves an earlier accepted one in place.
    const problem = next && templateFileProblem(next)
    if (problem) warn(problem)
    else setFile(next)
  }

  async function generate() {
    clearWarning()
    // Text typed before a file was chosen stays in the state while its field is hidden, and is
    // sent along with the file.
    const instruction = text.trim()
    if (!file && !instruction) return warn('Please select a file or enter text content')
    setIsRunning(true)
    // Each run needs a new controller, because the one aborted by an earlier close stays aborted.
    running.current = new AbortController()
    // Keeps this run's own signal. After closing and starting again, `running.current` belongs to
    // the newer run, and reading it later would let the old result through.
    const { signal } = running.current
    // A rejection becomes null, which is told apart below from an answer that is not `ok`: the
    // first asks the doctor to try again, the second shows the generic text.
    const response = await withAuthRetry(
      () => getSDK().documents.aiGenerateTemplate({ file, instruction }),
      'ai generate template',
    ).catch(() => null)
    // On any other page the result would replace a template being typed, or pull the doctor out of a session.
    if (!isMounted() || signal.aborted) return
    // Comes after the check above, so a run that was closed cannot switch off the progress state
    // of a newer one.
    setIsRunning(false)
    if (!response) return warn('Upload failed. Please try again.')
    if (!response.ok) return warn(GENERIC_ERROR)
    // Also aborts this run's controller, which no longer matters because the signal has been
    // checked. The response is held in a local variable, so resetting the form does not touch it.
    close()
    // The result is put in place before navigating, so the edit page opens with it.
    openTemplate('ai', { title: response.title, desc: response.template_instructions })
    keepTemplateDraft()
    void navigate(EDIT_ROUTE)
  }

  // The dialog's own close requests, such as Escape, go through `close` too, so they abort and
  // reset just as Cancel does. The reported value is not used.
  return (
    <Dialog open={open} onOpenChange={close}>
      <DialogContent
        title="Upload or Paste Template"
        className="space-y-3"
        footer={
          <>
            <Button variant="outline" onClick={close}>
              Cancel
            </Button>
            <ButtonWrapper
              isLoading={isRunning}
              disabled={!file && !text.trim()}
              onClick={() => void generate()}
            >
              Process Template
            </ButtonWrapper>
          </>
        }
      >
        {/* What was typed during the generation would be lost when its result opens. */}
        <div inert={isRunning} className="space-y-3">
          <DropArea file={file} onChange={changeFile} />
          {!file && (
            <>
              <p className="flex items-center gap-3 text-xs text-ink-faint before:flex-1 before:border-t after:flex-1 after:border-t">
                or continue with
              </p>
              <Field label="Paste Text Content">
                {(control) => (
                  <Textarea
                    {...control}
                    rows={5}
                    maxLength={5000}
                    placeholder="Paste your template content here..."
                    value={text}
                    onChange={(event) => setText(event.target.value)}
                  />
                )}
              </Field>
            </>
          )}
        </div>
        {hasWarning && <GlobalWarningBanner />}
      </DialogContent>
    </Dialog>
  )
}

function DropArea({
  file,
  onChange,
}: {
  file: File | undefined
  onChange: (file: File | undefined) => void
}) {
  const input = useRef<HTMLInputElement>(null)
  const [isOver, setIsOver] = useState(false)
  // Takes the first file only. A drop without files, such as dragged text, or a cancelled file
  // picker does nothing.
  const take = (files: FileList | null) => files?.[0] && onChange(files[0])
  const FileIcon = file?.type.startsWith('image/') ? FileImage : FileText
  return (
    <div
      onDragOver={(event) => {
        // Browsers refuse a drop unless the dragover event is cancelled.
        event.preventDefault()
        setIsOver(true)
      }}
      onDragLeave={() => setIsOver(false)}
      onDrop={(event) => {
        // Keeps the browser from opening the dropped file itself. The input's `accept` list does
        // not apply to drops, so the check in changeFile is what limits the file types here.
        event.preventDefault()
        setIsOver(false)
        take(event.dataTransfer.files)
      }}
      className={cn(
        'relative flex flex-col items-center gap-2 rounded-lg border border-dashed p-4',
        isOver ? 'border-primary bg-primary/10' : 'border-line-strong',
      )}
    >
      <input
        ref={input}
        type="file"
        hidden
        aria-label="Template file"
        accept={TEMPLATE_FILE_EXTENSIONS.join(',')}
        onChange={({ target }) => {
          take(target.files)
          // Choosing the same file twice fires no change event unless the value is cleared, so a
          // removed file could not be picked again. The file is taken first because clearing also
          // empties the input's file list.
          target.value = ''
        }}
      />
      <Upload aria-hidden className="size-5 text-ink-soft" />
      <p className="font-medium">Click or drag a file to this area to upload</p>
      {/* The button's click target covers the whole area. */}
      <Button
        variant="outline"
        size="sm"
        className="static after:absolute after:inset-0"
        onClick={() => input.current?.click()}
      >
        <FolderOpen />
        Browse Files...
      </Button>
      <p className="text-xs text-ink-soft">
        {'Supported: JPG, JPEG, PDF, ".txt", ".md", ".csv", ".json" (Max 2MB)'}
      </p>
      {file && (
        <div className="relative mt-1 flex w-full items-center gap-2 rounded-md border bg-sunken py-1 pr-1 pl-3">
          <FileIcon aria-hidden className="size-4 shrink-0 text-ink-soft" />
          <span className="truncate font-medium">{file.name}</span>
          <span className="mr-auto shrink-0 text-xs text-ink-soft">{sizeText(file.size)}</span>
          <Button variant="quiet" size="icon-sm" aria-label="Remove file" onClick={() => onChange(undefined)}>
            <X />
          </Button>
        </div>
      )}
    </div>
  )
}
