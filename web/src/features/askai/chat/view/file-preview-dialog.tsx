/*
 * Shows one file in a modal dialog, with its name, a download link and a close button above the
 * content. The caller owns the file: a non-null file opens the dialog, and closing it only calls
 * back, so the dialog goes away once the caller sets the file to null. The kind is worked out once
 * and serves both the log and the choice between PDF frame, image and fallback text.
 */
import { Download, X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import { useReturnFocus } from '@/core/input'
import { logAskAiEvent } from '@/core/telemetry'
import { backdrop, Button, cn, Dialog, DialogClose, modalPanel } from '@/core/ui'
import type { AttachmentChip } from '../../panel/chrome/file-chips'
import { attachmentKind } from '../controller/attachment-rules'
import type { ShownFile } from './use-file-preview'

interface FilePreviewDialogProps {
  file: ShownFile | null
  sessionId: string
  onClose: () => void
}

export function FilePreviewDialog({ file, sessionId, onClose }: FilePreviewDialogProps) {
  const returnFocus = useReturnFocus()
  // Only a change to closed is passed on, since opening is up to the file prop. The content has no
  // description, and the explicit undefined for aria-describedby tells Radix that this is
  // intended.
  return (
    <Dialog open={file !== null} onOpenChange={(open) => open || onClose()}>
      {file && (
        <Primitive.Portal>
          <Primitive.Overlay className={backdrop} />
          <Primitive.Content
            {...returnFocus}
            aria-describedby={undefined}
            className={cn(modalPanel, 'h-[calc(100dvh-4rem)] max-h-240 w-[92vw] max-w-220 overflow-hidden')}
          >
            <Preview file={file} sessionId={sessionId} />
          </Primitive.Content>
        </Primitive.Portal>
      )}
    </Dialog>
  )
}

function Preview({ file: { name, blob, url }, sessionId }: { file: ShownFile; sessionId: string }) {
  // The name and the MIME type of the blob both go into the kind. It is also what gets logged for
  // a download, in place of the file name, which may say something about a patient.
  const kind = attachmentKind({ name, type: blob.type })
  return (
    <>
      <header className="flex items-center gap-2 border-b py-2.5 pr-3 pl-5">
        <Primitive.Title className="flex-1 truncate font-semibold">{name}</Primitive.Title>
        <Button asChild variant="outline" size="sm">
          <a
            href={url}
            download={name}
            aria-label={`Download ${name}`}
            onClick={() => logAskAiEvent('file_preview_download_clicked', sessionId, { kind })}
          >
            <Download className="size-3.5" />
            Download
          </a>
        </Button>
        <DialogClose asChild>
          <Button variant="quiet" size="icon-sm" aria-label="Close preview" title="Close">
            <X />
          </Button>
        </DialogClose>
      </header>
      <div className="flex min-h-0 flex-1 items-center justify-center bg-sunken">
        <Body kind={kind} name={name} url={url} />
      </div>
    </>
  )
}

function Body({ kind, name, url }: Pick<AttachmentChip, 'kind' | 'name'> & { url: string }) {
  // Chromium's PDF viewer does not run in a sandboxed frame. Its thumbnails would take a third of the dialog.
  if (kind === 'pdf')
    // oxlint-disable-next-line react/iframe-missing-sandbox
    return <iframe src={`${url}#navpanes=0`} title={name || 'PDF preview'} className="size-full" />
  // The limits only shrink a large image to fit; a small one keeps its own size.
  if (kind === 'image')
    return <img src={url} alt={name} className="max-h-full max-w-full object-contain p-4" />
  // Any other kind ends here, and the link in the header still works for it.
  return <p className="text-ink-soft">This file can’t be previewed. Download it to open it.</p>
}
