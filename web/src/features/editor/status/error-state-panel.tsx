/*
 * Turns an ErrorState, which is plain data, into a StatusPanel with an icon, texts, progress steps
 * and buttons. The state says what may be offered, and the caller supplies the session and the
 * action to run. ErrorStateIcon finds its symbols and colours in one table, whose keys are also
 * the permitted values of iconVariant.
 */
import { ArrowUp, AudioLines, CircleDashed, FileText, TriangleAlert, X } from 'lucide-react'
import { cn } from '@/core/ui'
import { ErrorStateActions, type ErrorAction } from './error-state-actions'
import { StatusPanel, type ProcessingStep, type StatusPanelProps } from './status-panel'

/**
 * failed selects the danger colours and not the symbol: 'notes-failed' and 'notes-empty' share the
 * same cross, but only the first is red. A new entry here extends the type of iconVariant as well.
 */
const ERROR_ICON_VARIANTS = {
  upload: { Glyph: AudioLines, Badge: ArrowUp, failed: false },
  processing: { Glyph: AudioLines, Badge: CircleDashed, failed: false },
  failed: { Glyph: AudioLines, Badge: TriangleAlert, failed: true },
  notes: { Glyph: FileText, Badge: CircleDashed, failed: false },
  'notes-failed': { Glyph: FileText, Badge: X, failed: true },
  'notes-empty': { Glyph: FileText, Badge: X, failed: false },
}

export interface ErrorState {
  title: string
  description: string
  iconVariant: keyof typeof ERROR_ICON_VARIANTS
  steps?: readonly ProcessingStep[]
  showDownload: boolean
  showCopyTranscript?: boolean
}

/**
 * The two flags only permit the buttons. Each still needs a recording or a transcript to appear.
 */
export const noteGenerationFailedState: ErrorState = {
  title: 'Failed to generate note',
  description: "Something went wrong, and we weren't able to generate your notes.",
  iconVariant: 'notes-failed',
  showDownload: true,
  showCopyTranscript: true,
}

export function ErrorStateIcon({ variant }: { variant: ErrorState['iconVariant'] }) {
  // The names are capitalised because JSX would read lowercase ones as HTML tags.
  const { Glyph, Badge, failed } = ERROR_ICON_VARIANTS[variant]
  return (
    <span
      aria-hidden
      className={cn(
        'relative grid size-16 place-items-center rounded-xl',
        failed
          ? 'bg-danger-soft text-danger'
          : 'bg-background-primary-subtle text-foreground-primary-default',
      )}
    >
      <Glyph className="size-7" />
      <span
        className={cn(
          'absolute -right-1.5 -bottom-1.5 grid size-6 place-items-center rounded-full ring-2 ring-surface',
          failed ? 'bg-danger text-on-danger' : 'bg-warning text-on-warning',
        )}
      >
        <Badge className="size-3.5" />
      </span>
    </span>
  )
}

interface ErrorStatePanelProps {
  sessionId: string
  state: ErrorState
  action?: ErrorAction | null
  /** Overrides the default description. */
  description?: string
  variant?: StatusPanelProps['variant']
}

export function ErrorStatePanel({
  sessionId,
  state,
  action,
  description,
  variant = 'error',
}: ErrorStatePanelProps) {
  // An empty description also falls back to the state's own, because || skips it. The ?? in
  // StatusPanel would let an empty string through and show a blank line.
  const { title, iconVariant, steps, showDownload, showCopyTranscript } = state
  return (
    <StatusPanel
      title={title}
      description={description || state.description}
      variant={variant}
      illustration={<ErrorStateIcon variant={iconVariant} />}
      steps={steps}
      actions={<ErrorStateActions {...{ sessionId, action, showDownload, showCopyTranscript }} />}
    />
  )
}
