// Handles Accept and Dismiss, wherever the button is: logs, applies, reports a refusal, and moves the focus
// on.

import type { Editor } from '@tiptap/core'
import {
  acceptSuggestionCells,
  acceptSuggestions,
  dismissSuggestionCells,
  dismissSuggestions,
} from './engine'
import { logSuggestionEvent, reportAcceptOutcome } from './feedback'
import { runAndFocusNext } from './focus'
import type { AskAiSuggestion } from './types'

/**
 * The shared path of all four handlers. An empty list does nothing, which is also what makes
 * `suggestions[0]!` valid in clickAccept. Each suggestion is logged before the action runs, so a
 * click is recorded even if the accept is then refused.
 */
function click(
  editor: Editor,
  event: 'accept_clicked' | 'dismiss_clicked',
  suggestions: readonly AskAiSuggestion[],
  extra: object | undefined,
  action: (ids: string[]) => void,
): void {
  if (!suggestions.length) return
  for (const suggestion of suggestions) logSuggestionEvent(event, suggestion, extra)
  const ids = suggestions.map(({ id }) => id)
  runAndFocusNext(editor, ids, () => action(ids))
}

/** `extra` goes into the click's events, and `refusalExtra` into the event of a refusal. */
export const clickAccept = (
  editor: Editor,
  suggestions: readonly AskAiSuggestion[],
  extra?: object,
  refusalExtra = extra,
) =>
  click(editor, 'accept_clicked', suggestions, extra, (ids) =>
    reportAcceptOutcome(acceptSuggestions(editor, ids), suggestions[0]!, refusalExtra),
  )

/**
 * Needs no outcome report, because dismissing only removes pending suggestions and cannot be
 * refused.
 */
export const clickDismiss = (editor: Editor, suggestions: readonly AskAiSuggestion[], extra?: object) =>
  click(editor, 'dismiss_clicked', suggestions, extra, (ids) => dismissSuggestions(editor, ids))

/**
 * The engine may take more than the given columns: a change whose `becauseOf` names one of them is
 * accepted too. Columns not taken stay pending under the same id.
 */
export const clickAcceptCells = (editor: Editor, suggestion: AskAiSuggestion, columns: string[]) =>
  click(editor, 'accept_clicked', [suggestion], { columns }, () =>
    reportAcceptOutcome(acceptSuggestionCells(editor, suggestion.id, columns), suggestion, { columns }),
  )

/**
 * The suggestion shrinks to its other columns, and goes away once none is left.
 */
export const clickDismissCells = (editor: Editor, suggestion: AskAiSuggestion, columns: string[]) =>
  click(editor, 'dismiss_clicked', [suggestion], { columns }, () =>
    dismissSuggestionCells(editor, suggestion.id, columns),
  )
