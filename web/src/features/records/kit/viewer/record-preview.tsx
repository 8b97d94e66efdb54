/** A record's document with the actions on it, for any panel that shows one. */
import { ExternalLink } from 'lucide-react'
import { useState } from 'react'
import { ButtonWrapper, onDemand } from '@/core/ui'
import { isInsecureLink } from '../../client'
import { IconButton } from '../controls/icon-button'
import { PanelMessage } from '../pieces/states'
import { useSmartRecordsActions } from '../smart/actions'
import { useCopyToNote } from '../smart/use-copy-to-note'
import type { RecordDetail } from '../smart/use-record-detail'
import { bodyAsShown } from './body-as-shown'
import { loadRecordHtml, openRecordFileInNewTab } from './record-files'

/**
 * Imported on demand, so the viewer's own module is not part of this one's static imports.
 */
export const DocumentViewer = onDemand(async () => (await import('./document-viewer')).DocumentViewer)

/** What the viewer reports. Reset during the render: an effect would run after the new viewer's first report. */
export function usePreviewUnavailable(recordId: string) {
  const [isUnavailable, setUnavailable] = useState(false)
  const [reportedFor, setReportedFor] = useState(recordId)
  // Going from a record without a preview to another one, the old true must not hide the new
  // record's actions. Setting state here makes React render again before any child sees it.
  if (reportedFor !== recordId) {
    setReportedFor(recordId)
    setUnavailable(false)
  }
  return [isUnavailable, setUnavailable] as const
}

interface RecordPreviewProps {
  detail: RecordDetail
  title: string
  onUnavailableChange: (isUnavailable: boolean) => void
}

export function RecordPreview({
  detail: { status, files, isHtml },
  title,
  onUnavailableChange,
}: RecordPreviewProps) {
  // The order matters: an empty list means "no preview" only once loading has ended without an
  // error.
  if (status === 'loading') return <PanelMessage busy />
  if (status === 'error') return <PanelMessage>Failed to load document preview.</PanelMessage>
  if (files.length === 0) return <PanelMessage>No preview available for this record.</PanelMessage>
  return (
    <div className="flex min-h-0 min-w-0 flex-1">
      <DocumentViewer
        files={files}
        title={title}
        isHtml={isHtml}
        onPreviewUnavailableChange={onUnavailableChange}
      />
    </div>
  )
}

/** "Copy to note" for an HTML record and "Open in new tab", each while it can work. */
export function RecordFileActions({
  detail,
  isUnavailable,
}: {
  detail: RecordDetail
  /**
   * The value from usePreviewUnavailable, which the viewer keeps up to date through RecordPreview.
   */
  isUnavailable: boolean
}) {
  const { hasCopyToNote, hideOpenInNewTab, onToast } = useSmartRecordsActions()
  const { copy } = useCopyToNote()
  const [isCopying, setCopying] = useState(false)
  const [file] = detail.files
  // Without a file the actions remain only while the detail is loading, with "Open in new tab"
  // disabled. Once the viewer reports that it is still loading or has failed, they disappear until
  // it is ready.
  if (isUnavailable || (file ? isInsecureLink(file.url) : detail.status !== 'loading')) return null

  // Loads the file again and copies from the sanitised document, not from the frame. The button's
  // rectangle is measured at the click, before anything is awaited, because the event's
  // currentTarget is gone afterwards. A body without text copies nothing and shows no message.
  async function copyHtml(url: string, { left, bottom }: DOMRect) {
    setCopying(true)
    try {
      const body = bodyAsShown((await loadRecordHtml(url)).document)
      // Text with other tags only, such as a laboratory's <pre>, would not be recognised as HTML.
      if (body.textContent.trim()) await copy(`<div>${body.innerHTML.trim()}</div>`, { x: left, y: bottom })
    } catch {
      onToast('Failed to copy document text', 'error')
    } finally {
      // Runs after a failure or a blank body too, so the button never stays in its loading state.
      setCopying(false)
    }
  }
  // The file is present here, since the button is disabled without one. Fetching and sanitising
  // can both fail, and either ends in the same message.
  const openInNewTab = () =>
    openRecordFileInNewTab(file!).catch(() => onToast("Couldn't load this document.", 'error'))

  return (
    <>
      {file && detail.isHtml && hasCopyToNote && (
        <ButtonWrapper
          size="sm"
          isLoading={isCopying}
          onClick={(event) => void copyHtml(file.url, event.currentTarget.getBoundingClientRect())}
        >
          Copy to note
        </ButtonWrapper>
      )}
      {!hideOpenInNewTab && (
        <IconButton
          icon={<ExternalLink />}
          label="Open in new tab"
          variant="ghost"
          size="sm"
          disabled={!file}
          onClick={() => void openInNewTab()}
        />
      )}
    </>
  )
}
