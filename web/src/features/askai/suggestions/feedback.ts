/*
 * Logs what happens to a suggestion, each event with the suggestion's ids, kind and section key,
 * and explains some refused accepts to the user in a toast.
 */
import { logAskAiEvent } from '@/core/telemetry'
import { toast } from '@/core/ui'
import type { AskAiSuggestion, SuggestionOutcome } from './types'

/**
 * An outcome without an entry here is still logged as blocked, but shows no toast.
 */
const REFUSAL_TEXTS: Partial<Record<SuggestionOutcome, string>> = {
  target_changed: 'This part of the note changed, so the suggestion no longer applies.',
  does_not_fit: 'This suggestion no longer fits the note.',
  not_editable: 'The note is still being written. Try again in a moment.',
}

export function logSuggestionEvent(event: string, suggestion: AskAiSuggestion, extra?: object): void {
  logAskAiEvent(`suggestion_${event}`, suggestion.sessionId, {
    document_id: suggestion.documentId,
    suggestion_id: suggestion.id,
    kind: suggestion.kind,
    section_key: suggestion.sectionKey,
    ...extra,
  })
}

export function reportAcceptOutcome(
  outcome: SuggestionOutcome,
  suggestion: AskAiSuggestion,
  extra?: object,
): void {
  if (outcome === 'accepted') return
  // `reason` comes after the spread, so the outcome wins over a `reason` that the caller passes in
  // `extra`.
  logSuggestionEvent('accept_blocked', suggestion, { ...extra, reason: outcome })
  const text = REFUSAL_TEXTS[outcome]
  if (text) toast.info(text)
}

export function reportWithdrawn(suggestions: readonly AskAiSuggestion[]): void {
  for (const suggestion of suggestions)
    logSuggestionEvent('withdrawn', suggestion, { reason: 'target_changed' })
}
