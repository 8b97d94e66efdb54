/*
 * Shows a page of HTML in a sandboxed iframe, scaled to the space there is and to the chosen zoom.
 * The area is measured when it mounts, which gives the fit; the iframe is measured when it loads,
 * which gives the height. Until that first load the page stays transparent under a status text.
 */
import { ZoomIn, ZoomOut } from 'lucide-react'
import { useCallback, useState, type ReactNode, type SyntheticEvent } from 'react'
import { Button, cn, Spinner } from '@/core/ui'

/**
 * Must be ascending and contain the initial zoom of 100, as `step` finds the neighbours by
 * position.
 */
const ZOOM_STEPS = [50, 75, 100, 125, 150]
const PAGE_WIDTH_PX = 793
const MIN_HEIGHT_PX = 200
const PADDING_PX = 32

/** The printed page, fitted to the dialog's width, above a bar with the zoom and the dialog's `actions`. */
export function DocumentPreview({ previewHtml, actions }: { previewHtml: string; actions: ReactNode }) {
  const [zoom, setZoom] = useState(100)
  const [fit, setFit] = useState(1)
  const [pageHeight, setPageHeight] = useState<number | null>(null)
  // In an area 700 px wide the fit is (700 - 32) / 793, about 0.84; at 50% zoom the scale is then
  // about 0.42. CSS scaling leaves the iframe's layout size as it was, so the box around it takes
  // the scaled width and height and clips the rest.
  const scale = (zoom / 100) * fit
  const height = pageHeight ?? MIN_HEIGHT_PX
  // Undefined beyond either end, which disables the button: at 50 the position is 0 and a step of
  // -1 finds nothing, as does a step of 1 at 150.
  const step = (by: number) => ZOOM_STEPS[ZOOM_STEPS.indexOf(zoom) + by]

  // A stable callback, so React calls it on mount and with null on unmount, not on each render. A
  // missing or zero width keeps the former fit, and a wide area never enlarges the page beyond 1.
  const measureArea = useCallback((area: HTMLElement | null) => {
    if (area?.clientWidth) setFit(Math.min(1, (area.clientWidth - PADDING_PX) / PAGE_WIDTH_PX))
  }, [])

  const measurePage = ({ currentTarget: frame }: SyntheticEvent<HTMLIFrameElement>) => {
    // Readable only because the sandbox allows the same origin; scripts in the page remain
    // blocked.
    const page = frame.contentDocument
    const measure = () => setPageHeight(Math.max(MIN_HEIGHT_PX, page?.body.scrollHeight ?? 0))
    measure()
    // The text may wrap differently once its font has loaded.
    void page?.fonts.ready.then(measure)
  }

  return (
    <>
      <div
        ref={measureArea}
        className="relative min-h-0 flex-1 overflow-auto bg-ink/10 p-4 [scrollbar-gutter:stable]"
      >
        {pageHeight === null && (
          <p role="status" className="absolute inset-0 flex items-center justify-center gap-2 text-ink-soft">
            <Spinner />
            Preparing preview…
          </p>
        )}
        <div
          style={{ width: PAGE_WIDTH_PX * scale, height: height * scale }}
          className={cn(
            'mx-auto overflow-hidden shadow-card transition-opacity',
            pageHeight === null && 'opacity-0',
          )}
        >
          {previewHtml && (
            <iframe
              title="Document preview"
              sandbox="allow-same-origin"
              srcDoc={previewHtml}
              tabIndex={-1}
              onLoad={measurePage}
              style={{ width: PAGE_WIDTH_PX, height, scale }}
              className="pointer-events-none max-w-none origin-top-left"
            />
          )}
        </div>
      </div>
      <footer className="flex items-center gap-1 border-t px-5 py-3">
        <Button
          variant="quiet"
          size="icon-sm"
          data-repeats
          aria-label="Zoom out"
          disabled={!step(-1)}
          onClick={() => setZoom(step(-1)!)}
        >
          <ZoomOut />
        </Button>
        <span className="w-11 text-center text-xs text-ink-soft tabular-nums">{zoom}%</span>
        <Button
          variant="quiet"
          size="icon-sm"
          data-repeats
          aria-label="Zoom in"
          disabled={!step(1)}
          onClick={() => setZoom(step(1)!)}
        >
          <ZoomIn />
        </Button>
        <div className="ml-auto">{actions}</div>
      </footer>
    </>
  )
}
