import { FileWarning, RefreshCw } from 'lucide-react'
import { Button } from '../ui/button'
import { FullPageNotice } from './full-page-notice'

export function ErrorFallback({ errorMessage, onReload }: { errorMessage: string; onReload: () => void }) {
  return (
    <FullPageNotice
      tone="danger"
      icon={<FileWarning />}
      title="There was a problem while loading NalvoScribe"
      text="Please try reloading the page again to fix the issue."
      detail={errorMessage && <p className="mb-2 text-sm break-words text-danger">{errorMessage}</p>}
    >
      <Button onClick={onReload}>
        <RefreshCw />
        Reload Page
      </Button>
    </FullPageNotice>
  )
}
