/*
 * Renders the kinds of record content other than PDF: images, HTML in a sandboxed frame, and a
 * notice in place of an http link. The HTML frame reports its loading status to its parent, while
 * each image keeps its own, so one broken photo leaves the others visible. Clicks on links in the
 * frame are caught by a listener added from outside, because the sandbox lets no script run inside
 * it.
 */
import { Check, Copy, ShieldAlert } from 'lucide-react'
import { useEffect, useState, type SyntheticEvent } from 'react'
import { getPlatform } from '@/core/platform'
import { isInsecureLink } from '../../client'
import { IconButton } from '../controls/icon-button'
import { PanelMessage } from '../pieces/states'
import { useLoad, useRetry } from '../smart/use-load'
import { loadRecordHtml, openOutside } from './record-files'

export type ViewerStatus = 'loading' | 'ready' | 'error'

export const LoadFailed = () => <PanelMessage>Couldn't load this document.</PanelMessage>

const COPIED_MS = 1500

export function InsecureLinkNotice({ url }: { url: string }) {
  // A new object for every copy, so that each restarts the timer.
  const [copied, setCopied] = useState<object | null>(null)
  // The cleanup cancels the previous timer, so a second copy after 1000 ms keeps the check mark
  // until 2500 ms. Clearing an undefined timer does nothing.
  useEffect(() => {
    const timer = copied ? setTimeout(() => setCopied(null), COPIED_MS) : undefined
    return () => clearTimeout(timer)
  }, [copied])
  // Without a clipboard the whole chain is skipped, and a failed write is swallowed. In both cases
  // the icon stays as it was, so "Copied" is shown after a successful write and not before.
  const copy = () =>
    getPlatform()
      .clipboard?.writeText(url)
      .then(
        () => setCopied({}),
        () => {},
      )
  return (
    <div className="m-auto flex max-w-md min-w-0 flex-col items-center gap-3 p-6 text-center text-ink-soft">
      <ShieldAlert aria-hidden className="size-8 text-warning" />
      <p>This document uses an insecure (http) link and can't be previewed here.</p>
      <div className="flex max-w-full items-center gap-1 rounded-md border bg-surface py-1 pr-1 pl-3">
        <span className="truncate text-xs">{url}</span>
        <IconButton
          icon={copied ? <Check className="text-success" /> : <Copy />}
          label={copied ? 'Copied' : 'Copy link'}
          variant="ghost"
          size="sm"
          onClick={() => void copy()}
        />
      </div>
    </div>
  )
}

/**
 * The index in the key allows the same URL twice, and the URL in it gives a changed file a fresh
 * loading state.
 */
export function RecordImages({ urls, title, zoom }: { urls: string[]; title: string; zoom: number }) {
  return (
    <div className="min-w-0 flex-1 overflow-auto">
      <div className="mx-auto flex flex-col items-center gap-3 p-3" style={{ width: `${zoom * 100}%` }}>
        {urls.map((url, index) => (
          <RecordImage key={`${index}:${url}`} url={url} alt={`${title} ${index + 1}`} zoom={zoom} />
        ))}
      </div>
    </div>
  )
}

function RecordImage({ url, alt, zoom }: { url: string; alt: string; zoom: number }) {
  const [status, setStatus] = useState<ViewerStatus>('loading')
  // Going back to loading mounts a new img element, since the error branch had removed it, and
  // that makes the browser try again. Images that are loading or ready are left alone.
  useRetry(() => status === 'error' && setStatus('loading'))
  if (isInsecureLink(url)) return <InsecureLinkNotice url={url} />
  if (status === 'error') return <LoadFailed />
  return (
    <>
      {status === 'loading' && <PanelMessage busy>Loading document…</PanelMessage>}
      <img
        src={url}
        alt={alt}
        style={{ zoom }}
        className="shadow-card"
        onLoad={() => setStatus('ready')}
        onError={() => setStatus('error')}
      />
    </>
  )
}

/** A link would replace the record inside its frame. */
function openLinksOutside({ currentTarget: frame }: SyntheticEvent<HTMLIFrameElement>): void {
  // Reachable because the sandbox has allow-same-origin. A new document means a new listener, so
  // this runs on each load.
  frame.contentDocument?.addEventListener('click', (event) => {
    // The click may land on an element inside the link, such as bold text, so the search goes up
    // from the target.
    const href = (event.target as Element).closest('a[href], area[href]')?.getAttribute('href')
    if (!href) return
    event.preventDefault()
    // Trimmed because openOutside expects the scheme at the very start, while sanitising lets
    // through links with leading spaces.
    openOutside(href.trim()).catch(console.error)
  })
}

const viewerStatuses = { idle: 'loading', loading: 'loading', loaded: 'ready', error: 'error' } as const

export function HtmlRecordFrame(props: { url: string; onStatusChange: (status: ViewerStatus) => void }) {
  const { url, onStatusChange } = props
  const { status, data } = useLoad(url, () => loadRecordHtml(url))
  useEffect(() => onStatusChange(viewerStatuses[status]), [status, onStatusChange])

  if (status === 'error') return <LoadFailed />
  if (!data) return <PanelMessage busy>Loading document...</PanelMessage>
  // withItsLines leaves a blank file unwrapped, which is why it can be recognised here. Its status
  // has already been reported as ready.
  if (!data.markup.trim()) return <PanelMessage>This record appears to be empty.</PanelMessage>
  return (
    <iframe
      title="HTML preview"
      sandbox="allow-same-origin"
      srcDoc={data.markup}
      onLoad={openLinksOutside}
      // Records are written for white paper, whatever the theme.
      className="size-full bg-[white] scheme-light"
    />
  )
}
