/*
 * Presents a failure as a full-page notice in the danger tone with one button. The caller decides
 * what reloading means through `onReload` and may replace the title, while the text is fixed.
 */
import { FileWarning, RefreshCw } from 'lucide-react'
import { Button } from '../ui/button'
import { FullPageNotice } from './full-page-notice'

interface ErrorFallbackProps {
  title?: string
  onReload: () => void
}

export function ErrorFallback({
  title = 'There was a problem while loading NalvoScribe',
  onReload,
}: ErrorFallbackProps) {
  return (
    <FullPageNotice
      tone="danger"
      icon={<FileWarning />}
      title={title}
      text="Please try reloading the page again to fix the issue."
    >
      <Button onClick={onReload}>
        <RefreshCw />
        Reload Page
      </Button>
    </FullPageNotice>
  )
}
