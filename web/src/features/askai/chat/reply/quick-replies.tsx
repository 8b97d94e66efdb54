/*
 * Renders suggested replies as a row of pills, or as pulsing placeholders while they load. The
 * parent owns the phase and the picked position; this component keeps no state and only passes a
 * pick on. Positions count from 1, so the first reply is picked when the value is 1.
 */
import { SuggestionPill } from '../../panel/chrome/suggestion-pill'

interface AskAiQuickRepliesProps {
  replies: readonly string[]
  /** The 1-based position of the reply that was picked. */
  picked?: number | undefined
  phase: 'loading' | 'entering' | 'shown' | 'leaving' | 'disabled'
  /** The position is 1-based. */
  onPick: (label: string, position: number) => void
}

/**
 * The widths also serve as React keys, so no two may be equal.
 */
const PLACEHOLDER_WIDTHS_PX = [136, 112, 124, 150]
/**
 * Loading has no entry because that phase returns before the lookup.
 */
const MOTION = { entering: 'ask-ai-rise', leaving: 'ask-ai-leave', shown: '', disabled: '' }

export function AskAiQuickReplies({ replies, picked, phase, onPick }: AskAiQuickRepliesProps) {
  if (phase === 'loading')
    return (
      <div role="status" aria-label="Preparing suggestions" className="flex flex-wrap gap-2">
        {PLACEHOLDER_WIDTHS_PX.map((width, index) => (
          <span
            key={width}
            className="ask-ai-placeholder h-8 rounded-xl"
            style={{ width, animationDelay: `${120 * index}ms` }}
          />
        ))}
      </div>
    )
  // Each pill starts 80 ms after the one before: 0, 80, 160. Pills cannot be picked while leaving
  // or disabled.
  return (
    <div role="group" aria-label="Quick replies" className="flex flex-wrap gap-2">
      {replies.map((label, index) => (
        <SuggestionPill
          key={index}
          label={label}
          position={index + 1}
          isPicked={picked === index + 1}
          onPick={onPick}
          disabled={phase === 'leaving' || phase === 'disabled'}
          className={MOTION[phase]}
          animationDelayMs={80 * index}
        />
      ))}
    </div>
  )
}
