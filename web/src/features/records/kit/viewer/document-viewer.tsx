/*
 * Shows a record's files in one panel and tells the parent whether there is something to see. The
 * viewer chosen by canvas() loads its own file, and the PDF and HTML viewers send their status
 * back up. That status, together with the link check, decides which tools appear and what is
 * reported. Zoom and page info are held here because the toolbar and the viewer share them: zoom
 * flows down, page info comes up, and a page change goes through the PDF viewer's handle.
 */
import { ChevronDown, ChevronUp, Download, Globe, Maximize, Minimize, ZoomIn, ZoomOut } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState, type ReactNode, type RefObject } from 'react'
import { toast } from '@/core/ui'
import { isInsecureLink } from '../../client'
import { IconButton, type IconButtonProps } from '../controls/icon-button'
import { PanelMessage } from '../pieces/states'
import type { PreviewFile } from '../smart/types'
import { HtmlRecordFrame, InsecureLinkNotice, RecordImages, type ViewerStatus } from './file-views'
import { PdfViewer, type PageInfo, type PdfViewerHandle } from './pdf-viewer'
import { downloadRecordFile } from './record-files'

interface DocumentViewerProps {
  files: readonly PreviewFile[]
  /** Also the name of a download. */
  title: string
  isHtml: boolean
  /**
   * Called after the first render and then when the value changes, so true usually comes first
   * while a PDF or HTML file is loading.
   */
  onPreviewUnavailableChange?: (isUnavailable: boolean) => void
}

/**
 * Layout width of a PDF page at zoom 1. PdfViewer goes below it in a narrow panel.
 */
const PAGE_WIDTH = 595
/**
 * Nothing clamps the zoom; the buttons stop at the limits. That works because steps of 0.25 from 1
 * are exact in floating point and land on both ends: two steps down give 0.5, eight up give 3.
 */
const ZOOM = { min: 0.5, max: 3, step: 0.25 }

/** A record's files: the pages of a PDF, its photos, or HTML in a frame that runs no scripts. The first file decides. */
export function DocumentViewer({ files, title, isHtml, onPreviewUnavailableChange }: DocumentViewerProps) {
  const [first] = files
  const root = useRef<HTMLDivElement>(null)
  const pdf = useRef<PdfViewerHandle>(null)
  const [zoom, setZoom] = useState(1)
  const [pageInfo, setPageInfo] = useState<PageInfo>({ current: 1, total: 0 })
  const [status, setStatus] = useState<ViewerStatus>('loading')
  const [statusUrl, setStatusUrl] = useState(first?.url)
  // Reset during the render, so that no effect sees the old file's status with the new URL. An
  // effect here would run after the child's effects and could overwrite what the new viewer has
  // just reported.
  if (statusUrl !== first?.url) {
    setStatusUrl(first?.url)
    setStatus('loading')
  }

  const isPdf = first?.kind === 'pdf'
  // With a PDF in first place the other files are ignored. Otherwise images are taken from the
  // whole list, and if there are none the first file is shown as HTML.
  const images = isPdf ? [] : files.filter(({ kind }) => kind === 'image').map(({ url }) => url)
  const isInsecure = first !== undefined && isInsecureLink(first.url)
  const isBlocked = isInsecure || status === 'error'
  // Images never report a status, so they count as available at once and each shows its own
  // failure. A PDF becomes ready after its last page is drawn, so it is reported as unavailable
  // until then, even with pages on screen.
  const isUnavailable = !first || isInsecure || (images.length === 0 && status !== 'ready')
  // An effect event calls the latest callback without making it a dependency, so a parent that
  // passes a new function on each render causes no repeated reports.
  const report = useEffectEvent((value: boolean) => onPreviewUnavailableChange?.(value))
  useEffect(() => {
    report(isUnavailable)
  }, [isUnavailable])

  // The assertion on first holds because the button is disabled without a file.
  const save = () =>
    downloadRecordFile(first!.url, title || 'document').catch(() =>
      toast.error("Couldn't download this document."),
    )
  const download = (
    <Tool icon={<Download />} label="Download" disabled={!first || isBlocked} onClick={() => void save()} />
  )

  // The link check comes before the viewers, so an insecure first file is never requested.
  function canvas(): ReactNode {
    if (!first) return <PanelMessage>No preview available for this record.</PanelMessage>
    if (isInsecure) return <InsecureLinkNotice url={first.url} />
    if (isPdf)
      return (
        <PdfViewer
          ref={pdf}
          url={first.url}
          baseWidth={PAGE_WIDTH}
          scale={zoom}
          onPageInfo={setPageInfo}
          onStatusChange={setStatus}
        />
      )
    if (images.length > 0) return <RecordImages urls={images} title={title} zoom={zoom} />
    return <HtmlRecordFrame url={first.url} onStatusChange={setStatus} />
  }

  return (
    <div ref={root} className="flex size-full min-h-0 min-w-0 flex-col bg-surface">
      {!isHtml && (
        <div className="flex min-h-10 shrink-0 flex-wrap items-center justify-end gap-x-1 border-b px-2 py-1 text-xs">
          <span className="min-w-0 flex-1 truncate indent-2 font-medium">{title}</span>
          {isPdf && !isBlocked && (
            <PageControls {...pageInfo} onGo={(page) => pdf.current?.scrollToPage(page)} />
          )}
          {(isPdf || images.length > 0) && !isBlocked && <ZoomControls zoom={zoom} onChange={setZoom} />}
          <div className="flex gap-1">
            {download}
            <FullScreenButton target={root} />
          </div>
        </div>
      )}
      {isHtml && !isUnavailable && (
        <div className="flex shrink-0 items-center gap-2 border-b bg-info-soft py-1.5 pr-2 pl-4 text-xs text-info-strong">
          <Globe aria-hidden className="size-4 shrink-0" />
          <p className="flex-1">
            Previewing HTML file – you can copy to a note and edit this file. The original record that you are
            viewing now will not be affected.
          </p>
          {download}
        </div>
      )}
      <div className="flex min-h-0 flex-1 bg-sunken">{canvas()}</div>
    </div>
  )
}

const Tool = (props: IconButtonProps) => <IconButton variant="ghost" size="sm" {...props} />

const group = 'flex shrink-0 items-center border-r pr-1 tabular-nums'

/**
 * The total counts pages drawn so far, so "Next page" is disabled on the last drawn page until
 * another arrives. Before the first one, 1 / — is shown and both buttons are disabled.
 */
function PageControls({ current, total, onGo }: PageInfo & { onGo: (page: number) => void }) {
  return (
    <div data-repeats className={group}>
      <Tool
        icon={<ChevronUp />}
        label="Previous page"
        disabled={current <= 1}
        onClick={() => onGo(current - 1)}
      />
      <span className="min-w-9 text-center">
        {current} / {total || '—'}
      </span>
      <Tool
        icon={<ChevronDown />}
        label="Next page"
        disabled={current >= total}
        onClick={() => onGo(current + 1)}
      />
    </div>
  )
}

function ZoomControls({ zoom, onChange }: { zoom: number; onChange: (zoom: number) => void }) {
  return (
    <div data-repeats className={group}>
      <Tool
        icon={<ZoomOut />}
        label="Zoom out"
        disabled={zoom <= ZOOM.min}
        onClick={() => onChange(zoom - ZOOM.step)}
      />
      <span className="w-9 text-center">{zoom * 100}%</span>
      <Tool
        icon={<ZoomIn />}
        label="Zoom in"
        disabled={zoom >= ZOOM.max}
        onClick={() => onChange(zoom + ZOOM.step)}
      />
    </div>
  )
}

function FullScreenButton({ target }: { target: RefObject<HTMLElement | null> }) {
  const [isFullScreen, setFullScreen] = useState(false)
  useEffect(() => {
    // The state follows the browser's event, not the click, since the user can also leave with the
    // Escape key and a request can be refused.
    const follow = () => setFullScreen(document.fullscreenElement === target.current)
    document.addEventListener('fullscreenchange', follow)
    return () => document.removeEventListener('fullscreenchange', follow)
  }, [target])

  function toggle() {
    // Not awaited: where the host refuses full screen, the request never settles.
    const request = document.fullscreenElement
      ? document.exitFullscreen()
      : target.current?.requestFullscreen?.()
    // A refusal needs no handling: without a fullscreenchange event, the button keeps its label.
    request?.catch(() => {})
  }
  return isFullScreen ? (
    <Tool icon={<Minimize />} label="Exit full screen" onClick={toggle} />
  ) : (
    <Tool icon={<Maximize />} label="Full screen" onClick={toggle} />
  )
}
