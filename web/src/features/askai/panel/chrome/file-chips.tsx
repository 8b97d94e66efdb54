/*
 * Shows attached files as small chips with an icon and a shortened name. The composer and the sent
 * message share the list and differ in the handlers they pass: the handlers decide whether a chip
 * can be opened or removed. Files are reported back by id, so two with the same name stay
 * distinct.
 */
import { File, FileText, Image, X } from 'lucide-react'
import { cn } from '@/core/ui'

export interface AttachmentChip {
  id: string
  name: string
  kind: 'pdf' | 'image' | 'file'
  /** False for the files of a restored chat, of which only the names are left. */
  canPreview: boolean
}

/**
 * A missing handler leaves out its button; a sent message passes no `onRemove`, so its files stay.
 */
interface FileActions {
  onOpen?: (id: string) => void
  onRemove?: (id: string) => void
}

const ICONS = { pdf: FileText, image: Image, file: File }
const labelLook = 'flex min-w-0 items-center gap-1.5 rounded-md px-2 py-1'

function FileChip({ attachment, onOpen, onRemove }: FileActions & { attachment: AttachmentChip }) {
  const { id, name, kind, canPreview } = attachment
  const Icon = ICONS[kind]
  const label = (
    <>
      <Icon aria-hidden className="size-3.5 shrink-0 text-ink-soft" />
      <span className="truncate">{name}</span>
    </>
  )
  // Opening needs both a handler and a file that can be previewed. Otherwise the same label is
  // plain text, with the full name as its title because the visible one may be cut off.
  return (
    <span className="flex max-w-44 items-center rounded-md border bg-sunken text-xs">
      {onOpen && canPreview ? (
        <button
          type="button"
          aria-label={`Preview ${name}`}
          title={`Preview ${name}`}
          className={cn(labelLook, 'hover:bg-hover')}
          onClick={() => onOpen(id)}
        >
          {label}
        </button>
      ) : (
        <span title={name} className={labelLook}>
          {label}
        </span>
      )}
      {onRemove && (
        <button
          type="button"
          aria-label={`Remove ${name}`}
          title="Remove"
          className="rounded-md p-1.5 text-ink-soft hover:bg-hover hover:text-ink"
          onClick={() => onRemove(id)}
        >
          <X aria-hidden className="size-3" />
        </button>
      )}
    </span>
  )
}

export function FileChipList({
  attachments,
  className,
  ...actions
}: FileActions & { attachments: readonly AttachmentChip[]; className?: string }) {
  // Returning nothing avoids an empty row, which would still take up a gap in the parent's column.
  if (attachments.length === 0) return null
  return (
    <div className={cn('flex flex-wrap gap-1.5', className)}>
      {attachments.map((attachment) => (
        <FileChip key={attachment.id} attachment={attachment} {...actions} />
      ))}
    </div>
  )
}
