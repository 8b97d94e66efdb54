/*
 * Shows suggested rows as cards that can be added or dismissed, singly or all together. It keeps
 * no state: a click reports to the handlers, and the cards change when the parent passes another
 * list. The suggestions are untyped, so each goes through `recordOrEmpty` and `cellText` before it
 * is shown.
 */
import { X } from 'lucide-react'
import { Button } from '@/core/ui'
import { suggestionBox, SuggestionHeader } from '@/features/askai/suggestions'
import { cellText, recordOrEmpty } from '@/features/note/blocks'

/**
 * An index refers to the `suggestions` array of the current render. Once the card at 0 is removed
 * from the list, the one at 1 becomes 0, so an index must not be kept across changes.
 */
export interface SuggestionCardHandlers {
  onAdd: (index: number) => void
  onDismiss: (index: number) => void
  onAddAll: () => void
  onDismissAll: () => void
}

interface AiSuggestionCardsProps {
  rowNoun: string
  suggestions: readonly unknown[]
  /**
   * `titleKey` also supplies the name in the buttons' labels. The order of `summaryKeys` is the
   * order of the summary.
   */
  fields: { titleKey: string; summaryKeys: readonly string[] }
  disabled?: boolean
  handlers: SuggestionCardHandlers
}

export function AiSuggestionCards({
  rowNoun,
  suggestions,
  fields,
  disabled,
  handlers,
}: AiSuggestionCardsProps) {
  // Without suggestions the header disappears too.
  if (!suggestions.length) return null
  return (
    <div {...suggestionBox} contentEditable={false} data-no-print className="mt-1 mb-2 space-y-1.5">
      <SuggestionHeader
        label={`Suggested ${rowNoun}`}
        disabled={disabled}
        onAccept={handlers.onAddAll}
        onDismiss={handlers.onDismissAll}
      />
      <div className="flex flex-wrap gap-2">
        {suggestions.map(recordOrEmpty).map((suggestion, index) => {
          const title = cellText(suggestion[fields.titleKey])
          // Empty values go before the join: "a", "" and "b" give "a · b", without a doubled
          // separator.
          const summary = fields.summaryKeys.map((key) => cellText(suggestion[key])).filter(Boolean)
          return (
            <div
              // oxlint-disable-next-line react/no-array-index-key -- the focus passes to the card that moves up
              key={index}
              className="flex max-w-full items-center gap-1 rounded-md border border-dashed border-primary/50 py-1 pr-1 pl-2.5"
            >
              <div className="mr-2 min-w-0">
                <div className="text-[13px] leading-5 font-medium">{title}</div>
                <div className="text-xs text-ink-soft">{summary.join(' · ')}</div>
              </div>
              <Button
                variant="outline"
                size="sm"
                aria-label={`Add ${title}`}
                disabled={disabled}
                onClick={() => handlers.onAdd(index)}
              >
                Add
              </Button>
              <Button
                variant="quiet"
                size="icon-sm"
                aria-label={`Dismiss ${title}`}
                disabled={disabled}
                onClick={() => handlers.onDismiss(index)}
              >
                <X className="size-3.5" />
              </Button>
            </div>
          )
        })}
      </div>
    </div>
  )
}
