/*
 * Presentational pieces shown around a note while a run generates it: a panel before there is any
 * content, a pulsing caret, a banner for an error or a pending tool call, and the run's messages.
 * They hold no state and work from props alone; resuming is left to the caller's callback. The
 * caret, banner and messages carry `data-no-print`.
 */
import { Play } from 'lucide-react'
import { Button, Notice, Spinner } from '@/core/ui'
import { describeRunError, type AgentMessage, type AgentRunSnapshot } from '@/features/note'
import { cellText } from '@/features/note/blocks'
import { StatusPanel } from '../status'

export function GeneratingPlaceholder({ documentName }: { documentName?: string }) {
  return (
    <StatusPanel
      variant="loading"
      title={`${documentName || 'Note'} is generating`}
      description="It will render here once the consultation transcript is processed."
    />
  )
}

/**
 * The three dots share one animation, started 0, 0.15 and 0.3 seconds late, so that the pulse runs
 * from left to right.
 */
export function StreamingCaret() {
  return (
    <div role="status" aria-label="Writing" data-no-print className="flex items-center gap-1 px-11.5 pb-4">
      <span className="mr-1 h-4 w-0.5 animate-pulse bg-primary [animation-duration:1s]" />
      {[0, 0.15, 0.3].map((delay) => (
        <span
          key={delay}
          className="size-1.5 animate-pulse rounded-full bg-ink-faint [animation-duration:1.2s]"
          style={{ animationDelay: `${delay}s` }}
        />
      ))}
    </div>
  )
}

export function StreamErrorBanner({ run, onResume }: { run: AgentRunSnapshot; onResume: () => void }) {
  // A pending tool call shows the banner in whatever phase the run is. If the run has also failed,
  // the error wins, since only that notice offers to resume.
  const toolCallId = run.state.pending_tool_call_id
  if (run.phase !== 'error' && !toolCallId) return null
  return (
    <div data-no-print className="sticky top-0 z-20 bg-surface px-10 pt-4 pb-1">
      {run.phase === 'error' ? (
        <Notice
          tone="danger"
          title={describeRunError(cellText(run.error))}
          action={
            <Button onClick={onResume}>
              <Play />
              Resume generation
            </Button>
          }
        />
      ) : (
        <Notice
          title={
            <>
              Awaiting user input for tool call <code className="font-mono">{cellText(toolCallId)}</code>
            </>
          }
        />
      )}
    </div>
  )
}

/**
 * Content is rendered as plain text, so markup in a message appears literally. An unfinished
 * message without content shows '…', a finished one stays blank, and the index serves as key when
 * the id is empty.
 */
export function StreamMessages({ messages }: { messages: AgentMessage[] }) {
  if (!messages.length) return null
  return (
    <div data-no-print className="flex flex-col gap-2 px-10 py-3">
      {messages.map(({ id, role, content, done }, index) => (
        <div key={id || index} className="rounded-lg border bg-sunken px-3 py-2">
          <p className="flex items-center gap-1.5 text-xs font-medium text-ink-faint capitalize">
            {cellText(role)}
            {!done && <Spinner className="size-3" />}
          </p>
          <p className="whitespace-pre-wrap">{content || (done ? '' : '…')}</p>
        </div>
      ))}
    </div>
  )
}
