/*
 * Shows a card that the agent made, either for a generated file or for some other result that may
 * carry a picture. A file card offers preview and download, and both callbacks answer whether the
 * link still has a file, which decides between success and the "no longer available" message. A
 * picture loads only from a known host, because the mere request for an image hands its URL to
 * that server.
 */
import { Download, Eye, FileText } from 'lucide-react'
import { belongsToDomain } from '@common/maker-url.ts'
import { settings } from '@/core/settings'
import { logAskAiEvent } from '@/core/telemetry'
import { Button, toast } from '@/core/ui'
import type { MediaCard } from '../../media-card-store'

/** Each returns whether the link still has a file. */
export interface GeneratedFileActions {
  onDownload: (link: string) => boolean
  onPreview: (link: string) => boolean
}

/** The agent reads transcripts and uploads, which can trick it into putting note text into an image URL. */
function isOnKnownHost(link: string): boolean {
  // The URL constructor throws on text it cannot parse, so this check has to come first.
  if (!URL.canParse(link)) return false
  const { hostname } = new URL(link)
  // Splits the setting at commas and spaces: "a.test, B.test" becomes "a.test" and "b.test". A
  // setting without entries gives null from match, hence the empty list. Lower case is needed
  // because the URL parser lowercases the hostname.
  const listed = settings.agentPictureHosts.toLowerCase().match(/[^\s,]+/g) ?? []
  // A listed host must match in full, so "a.test" does not admit "img.a.test".
  return belongsToDomain(link, settings.makerDomain) || listed.some((host) => host === hostname)
}

export function MediaCardView({
  card,
  sessionId,
  onDownload,
  onPreview,
}: GeneratedFileActions & { card: MediaCard; sessionId: string }) {
  const { title, description, tags_text, banner_text, action, link } = card
  const isFile = action === 'download'
  // Only an https link counts as a picture. An http link, or none, leaves the plain icon without
  // the warning about an unknown site.
  const hasPicture = !isFile && link?.startsWith('https://')
  const showsPicture = hasPicture && isOnKnownHost(link!)

  // Never log the title: the agent wrote it, and it can name the patient
  const log = (event: string, properties?: object) => logAskAiEvent(event, sessionId, properties)
  // The logged reason separates a card that never had a link from one whose file is gone, though
  // the doctor reads the same message for both.
  const reportMissing = (event: string, properties?: object) => {
    log(event, { ...properties, reason: link ? 'file_missing' : 'no_link' })
    toast.info('This file is no longer available. Ask me to make it again.')
  }
  const download = () => {
    log('media_card_download_requested')
    // The call itself starts the download, and its result says which event to log.
    if (link && onDownload(link)) log('media_card_download_started')
    else reportMissing('media_card_download_blocked')
  }
  const preview = () => {
    log('file_preview_requested', { source: 'generated' })
    if (!link || !onPreview(link)) reportMissing('file_preview_blocked', { source: 'generated' })
  }

  return (
    <div className="ask-ai-fade flex max-w-80 flex-col gap-3 rounded-lg border bg-surface p-3 shadow-card">
      <div className="flex gap-3">
        {showsPicture ? (
          <img
            src={link}
            alt=""
            referrerPolicy="no-referrer"
            className="size-16 shrink-0 rounded-md border object-contain"
          />
        ) : (
          <span className="grid size-16 shrink-0 place-items-center rounded-md bg-background-primary-subtle text-foreground-primary-default">
            <FileText aria-hidden className="size-6" />
          </span>
        )}
        <div className="flex min-w-0 flex-col items-start gap-0.5 wrap-anywhere">
          <p className="font-semibold">{title}</p>
          {description && <p className="text-[13px] text-ink-soft">{description}</p>}
          {tags_text && <p className="text-xs text-ink-faint">{tags_text}</p>}
          {hasPicture && !showsPicture && (
            <p className="text-xs text-warning-strong">
              The picture is on an unknown site and was not loaded.
            </p>
          )}
          {banner_text && (
            <p className="mt-1 rounded-lg bg-success-soft px-2 text-[11px] font-medium text-success-strong">
              {banner_text}
            </p>
          )}
        </div>
      </div>
      {isFile && (
        <div className="grid grid-cols-2 gap-2">
          <Button variant="outline" size="sm" onClick={preview}>
            <Eye className="size-3.5" />
            Preview
          </Button>
          <Button size="sm" onClick={download}>
            <Download className="size-3.5" />
            Download
          </Button>
        </div>
      )}
    </div>
  )
}
