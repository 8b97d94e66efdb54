/*
 * Greets the doctor in a chat without messages and offers starter questions as pills. A picked
 * pill reports its label and its position, counted from 1.
 */
import { SuggestionPill } from './suggestion-pill'

interface AskAiEmptyStateProps {
  greeting: string
  introText?: string
  salutation?: string
  firstName?: string
  starters: readonly string[]
  onPick: (label: string, position: number) => void
}

/**
 * Also replaces an empty `introText`, not just a missing one.
 */
const DEFAULT_INTRO =
  'Add a patient and I’ll bring up their earlier visits, or ask me anything clinical to get started.'

export function AskAiEmptyState({
  greeting,
  introText,
  salutation,
  firstName,
  starters,
  onPick,
}: AskAiEmptyStateProps) {
  // One final dot is cut from the salutation because the markup adds its own: "Prof." and "Prof"
  // both give "Prof. Ana", and none gives "Dr. Ana". Pills rise one after another, at 140, 210 and
  // 280 ms.
  return (
    <div className="my-auto px-1">
      <h3 className="text-xl font-semibold tracking-tight">
        {greeting}
        {firstName && (
          <>
            ,{' '}
            <em className="text-foreground-primary-default not-italic">
              {salutation?.replace(/\.$/, '') || 'Dr'}. {firstName}
            </em>
          </>
        )}
      </h3>
      <p className="mt-2 text-ink-soft">{introText || DEFAULT_INTRO}</p>
      <div className="mt-5 flex flex-wrap gap-2">
        {starters.map((label, index) => (
          <SuggestionPill
            key={`${index}:${label}`}
            label={label}
            position={index + 1}
            onPick={onPick}
            className="ask-ai-rise"
            animationDelayMs={140 + 70 * index}
          />
        ))}
      </div>
    </div>
  )
}
