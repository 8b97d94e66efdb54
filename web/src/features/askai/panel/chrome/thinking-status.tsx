/*
 * Tells the doctor, and screen readers through its status role, that a reply is being worked on.
 */
import { SparkleIcon } from '@/core/ui'

export function AskAiThinkingStatus({ label = 'Thinking…' }: { label?: string }) {
  return (
    <div role="status" aria-label={label} className="ask-ai-fade flex items-center gap-2 py-1">
      <SparkleIcon className="text-primary" />
      <span className="ask-ai-shimmer-text min-w-0">{label}</span>
    </div>
  )
}
