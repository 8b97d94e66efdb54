/*
 * Draws a PDF once into images and lets CSS do the scaling. usePdfPages runs the drawing and owns
 * the image URLs; PdfDocument lays the pages out, tracks the current one from the scroll position,
 * and reports it with the status to the parent. Two refs, the unscaled scroll position and the
 * smooth-scroll flag, carry state between scroll events without causing a render.
 */
import { useEffect, useImperativeHandle, useLayoutEffect, useRef, useState, type Ref } from 'react'
import { ScrollRegion } from '@/core/ui'
import { PanelMessage } from '../pieces/states'
import { useLoad, useRetry } from '../smart/use-load'
import { LoadFailed, type ViewerStatus } from './file-views'
import { loadRenderer, renderPdfPages, type PdfPageImage } from './pdf-pages'

export interface PageInfo {
  current: number
  /** The pages rendered so far. */
  total: number
}

export interface PdfViewerHandle {
  /**
   * Page numbers start at 1. A page that is not drawn yet is ignored.
   */
  scrollToPage: (pageNum: number) => void
}

interface PdfViewerProps {
  url: string
  /** The width of a page at scale 1. */
  baseWidth: number
  scale: number
  onPageInfo: (info: PageInfo) => void
  onStatusChange: (status: ViewerStatus) => void
  ref?: Ref<PdfViewerHandle>
}

/** Around and between the pages, at scale 1. */
const GAP = 12

/** A PDF as a stack of page images, each shown as soon as it is rendered. Zooming only scales them. */
export function PdfViewer(props: PdfViewerProps) {
  // The key remounts the document for another file or width, so pages, current page and scroll
  // position start afresh.
  return <PdfDocument key={`${props.baseWidth}:${props.url}`} {...props} />
}

function PdfDocument({ url, baseWidth, scale, onPageInfo, onStatusChange, ref }: PdfViewerProps) {
  const { pages, status } = usePdfPages(url, baseWidth)
  const isRendererLoading = useLoad('renderer', loadRenderer).status === 'loading'
  const [current, setCurrent] = useState(1)
  const area = useRef<HTMLDivElement>(null)
  // During a smooth scroll to a page, the pages passed on the way don't become current.
  const isAutoScrolling = useRef(false)

  useEffect(() => onStatusChange(status), [status, onStatusChange])
  useEffect(() => onPageInfo({ current, total: pages.length }), [current, pages.length, onPageInfo])

  const images = () => Array.from(area.current?.querySelectorAll('img') ?? [])
  useImperativeHandle(ref, () => ({
    scrollToPage(pageNum) {
      const image = images()[pageNum - 1]
      if (!area.current || !image) return
      const { scrollTop, scrollHeight, clientHeight } = area.current
      const top = Math.min(image.offsetTop - GAP * scale, scrollHeight - clientHeight)
      // The flag is set only if the view will really move. Without movement no scrollend event
      // would come to clear it, and the page number would stop following the scroll.
      isAutoScrolling.current = Math.abs(top - scrollTop) >= 1
      area.current.scrollTo({ top, behavior: 'smooth' })
      // Set directly, because a short last page may never reach the top of the view, where
      // followScroll would find it.
      setCurrent(pageNum)
    },
  }))

  // Zooming keeps the scroll position in the document.
  const place = useRef(0)
  // Runs before the browser paints, so no jump is seen. A scrollTop of 300 at scale 1.5 is stored
  // as 200, and becomes 400 at scale 2.
  useLayoutEffect(() => {
    if (area.current) area.current.scrollTop = place.current * scale
  }, [scale])

  function followScroll({ scrollTop }: HTMLElement) {
    place.current = scrollTop / scale
    if (isAutoScrolling.current) return
    // The current page is the first whose bottom edge lies more than 2 pixels below the top of the
    // view. If none does, -1 + 1 gives 0, which falls back to page 1.
    setCurrent(images().findIndex((image) => image.offsetTop + image.offsetHeight > scrollTop + 2) + 1 || 1)
  }
  // Also called on a wheel turn, where the user takes over from the smooth scroll.
  const endGlide = () => {
    isAutoScrolling.current = false
  }

  // In a narrow panel, scale 1 is as wide as fits.
  const width = `calc(min(${baseWidth}px, 100cqw - ${2 * GAP}px) * ${scale})`

  if (status === 'error') return <LoadFailed />
  if (pages.length === 0)
    return <PanelMessage busy>{isRendererLoading ? 'Loading viewer…' : 'Loading document…'}</PanelMessage>
  return (
    <ScrollRegion
      aria-label="Document"
      ref={area}
      className="@container relative min-w-0 flex-1 overflow-x-auto overflow-y-scroll"
      onScroll={(event) => followScroll(event.currentTarget)}
      onScrollEnd={endGlide}
      onWheel={endGlide}
    >
      <div className="mx-auto grid w-fit" style={{ gap: GAP * scale, padding: GAP * scale }}>
        {pages.map((page) => (
          <img
            key={page.pageNum}
            src={page.url}
            alt={`Page ${page.pageNum}`}
            draggable={false}
            decoding="async"
            className="max-w-none bg-[white] shadow-card"
            style={{ width, aspectRatio: page.width / page.height }}
          />
        ))}
      </div>
    </ScrollRegion>
  )
}

function usePdfPages(url: string, baseWidth: number) {
  const [pages, setPages] = useState<PdfPageImage[]>([])
  const [status, setStatus] = useState<ViewerStatus>('loading')
  const [attempt, setAttempt] = useState(0)
  useRetry(() => {
    if (status !== 'error') return
    // The next attempt's cleanup revokes the URLs of these pages, so they must not stay on screen.
    setPages([])
    setStatus('loading')
    setAttempt(attempt + 1)
  })
  useEffect(() => {
    const run = new AbortController()
    const { signal } = run
    const drawn: PdfPageImage[] = []
    renderPdfPages({ url, baseWidth, signal }, (page) => {
      drawn.push(page)
      // A copy, because React skips an update that passes the same array.
      setPages([...drawn])
    }).then(
      () => signal.aborted || setStatus('ready'),
      () => signal.aborted || setStatus('error'),
    )
    // An aborted run creates no more URLs, so those in drawn are all there are to revoke. It still
    // resolves normally, hence the checks of the signal above.
    return () => {
      run.abort()
      for (const page of drawn) URL.revokeObjectURL(page.url)
    }
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another attempt draws it again
  }, [url, baseWidth, attempt])
  return { pages, status }
}
