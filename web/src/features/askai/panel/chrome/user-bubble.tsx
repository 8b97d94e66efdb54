/*
 * Shows a message the doctor sent, aligned right: its files, its text and the time.
 */
import { FileChipList, type AttachmentChip } from './file-chips'

interface AskAiUserBubbleProps {
  text: string
  sentAt: string
  files?: readonly AttachmentChip[]
  onOpenFile?: (id: string) => void
}

export function AskAiUserBubble({ text, sentAt, files = [], onOpenFile }: AskAiUserBubbleProps) {
  // A message of files alone gets no empty bubble. The time is invisible until hovered but keeps
  // its height, so nothing below it moves.
  return (
    <div className="group ml-auto flex max-w-[88%] flex-col items-end gap-1">
      <FileChipList attachments={files} onOpen={onOpenFile} className="justify-end" />
      {text && (
        <p
          data-slot="ask-ai-question"
          className="rounded-xl rounded-br-xs bg-background-primary-subtle px-3 py-2 wrap-anywhere whitespace-pre-wrap"
        >
          {text}
        </p>
      )}
      <span className="h-3 text-[11px] leading-3 text-ink-faint opacity-0 transition-opacity group-hover:opacity-100">
        {sentAt}
      </span>
    </div>
  )
}
