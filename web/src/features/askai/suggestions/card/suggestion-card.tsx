/*
 * Renders one pending suggestion as a card with Accept and Dismiss buttons. The kind of
 * suggestion, and whether it carries a section preview, select the body. Both buttons hand the
 * suggestion to the shared click handlers, which act on the editor by id, so outdated positions in
 * the card do no harm. The buttons follow the editor's editable state.
 */
import type { Editor } from '@tiptap/core'
import { Check } from 'lucide-react'
import { useCallback, useSyncExternalStore } from 'react'
import { Button, SparkleIcon } from '@/core/ui'
import { clickAccept, clickDismiss } from '../clicks'
import { suggestionBox } from '../suggestion-box'
import type { AskAiSuggestion } from '../types'
import { SuggestionAddView, SuggestionChangeView, SuggestionRemovalView } from './card-views'
import { SuggestionPreview } from './suggestion-preview'
import './card.css'

interface CardProps {
  editor: Editor
  /** As it was when the card was first rendered: its positions may be out of date. */
  suggestion: AskAiSuggestion
}

export function AskAiSuggestionCard({ editor, suggestion }: CardProps) {
  const disabled = !useIsEditable(editor)
  return (
    <div {...suggestionBox} role="group" aria-label={suggestion.summary} className="ask-ai-card">
      <div className="flex items-center gap-1.5 text-[11px] font-semibold tracking-wide text-foreground-primary-default uppercase select-none">
        <SparkleIcon className="size-3" />
        Ask AI Suggestion
      </div>
      <CardBody suggestion={suggestion} />
      <div className="flex gap-1.5">
        <Button
          size="sm"
          className="gap-1"
          disabled={disabled}
          onClick={() => clickAccept(editor, [suggestion])}
        >
          <Check className="size-3.5" />
          Accept
        </Button>
        <Button
          size="sm"
          variant="quiet"
          disabled={disabled}
          onClick={() => clickDismiss(editor, [suggestion])}
        >
          Dismiss
        </Button>
      </div>
    </div>
  )
}

/**
 * The order of the checks matters: the kinds with a section preview come first, and the later
 * lines catch the same kinds without one. A "section" with no preview is therefore shown as an
 * addition, and what remains is shown as a change.
 */
function CardBody({ suggestion: { kind, view } }: Pick<CardProps, 'suggestion'>) {
  const { section } = view
  if (kind === 'section' && section) {
    return (
      <>
        {section.title && <div className="font-semibold">{section.title}</div>}
        <SuggestionPreview preview={section} limit={4} />
      </>
    )
  }
  if (kind === 'removal' && section) {
    return (
      <>
        <SuggestionRemovalView label="Remove section" text={section.title || view.sectionName} />
        <SuggestionPreview preview={section} limit={3} struck />
      </>
    )
  }
  if (kind === 'removal')
    return <SuggestionRemovalView label={view.after} text={view.before} context={view.context} />
  if (kind === 'addition' || kind === 'section') return <SuggestionAddView {...view} />
  return <SuggestionChangeView {...view} />
}

/**
 * Editability is not React state, so it is read again after the editor's events. The snapshot is a
 * boolean, so a transaction that leaves it unchanged does not render the card again.
 */
function useIsEditable(editor: Editor): boolean {
  // Stays the same function for one editor; a new one on each render would make React unsubscribe
  // and subscribe again.
  const subscribe = useCallback(
    (check: () => void) => {
      editor.on('transaction', check).on('update', check)
      return () => void editor.off('transaction', check).off('update', check)
    },
    [editor],
  )
  return useSyncExternalStore(subscribe, () => editor.isEditable)
}
