/*
 * Renders options in an anchored dropdown: rows that scroll, and below them a fixed part with the
 * typed row, the footer and the key hints. The caller holds the current index and handles the
 * keys, and the popup reports clicks and pointer moves back to it. Indexes in both directions
 * count positions in `items`, so the typed row's number follows that of the last ordinary row.
 */
import { Check, Plus } from 'lucide-react'
import { Fragment, useEffect, useRef, type ReactNode } from 'react'
import { showCurrentRow, useMeantMove } from '@/core/input'
import { cn } from '@/core/ui'
import { AnchoredDropdown, type AnchoredDropdownProps } from './anchored-dropdown'
import { DEFAULT_OPTION_HINTS, KeyHintBar, type KeyHint } from './key-hint-bar'

export const NO_RESULTS_TEXT = 'No results found'

export interface OptionListItem {
  /**
   * The React key of the row, so it must be unique in the list.
   */
  key: string
  label: string
  body?: string
  icon?: ReactNode
  /**
   * Drawn as a caption wherever it differs from the row before, so the items of a group must be
   * adjacent: the order A, B, A would show the caption A twice.
   */
  group?: string | null
  /**
   * Neither a click nor the pointer picks the row. Skipping it with the arrow keys is up to the
   * caller, since `index` may still point to it.
   */
  disabled?: boolean
  /** Shows a check mark. */
  selected?: boolean
  /** The pinned row that accepts the typed text. Items after it are not shown. */
  typed?: boolean
}

export interface OptionListPopupProps extends Pick<
  AnchoredDropdownProps,
  'anchorRef' | 'width' | 'stableWidth' | 'fitContent' | 'onDismiss'
> {
  items: readonly OptionListItem[]
  /** The current row. The caller owns the keyboard. */
  index: number
  /** The list's id. Row n has the id `${id}-n`, for `aria-activedescendant`. */
  id?: string
  hints?: readonly KeyHint[]
  heading?: string
  headingIcon?: ReactNode
  /**
   * Shown when there are no ordinary rows, even if the typed row is there.
   */
  emptyText?: string
  footer?: ReactNode
  onSelect: (index: number) => void
  /** Makes the row under the pointer the current one. Only for a menu: beside a text field, Tab would accept that row. */
  onHover?: (index: number) => void
}

const caption =
  'flex items-center gap-1.5 px-2 pt-1.5 pb-1 text-xs font-medium text-ink-faint [&_svg]:size-3.5'

export function OptionListPopup({
  items,
  index,
  id,
  hints = DEFAULT_OPTION_HINTS,
  heading,
  headingIcon,
  emptyText,
  footer,
  onSelect,
  onHover,
  ...dropdown
}: OptionListPopupProps) {
  const listRef = useRef<HTMLDivElement>(null)
  const isMeantMove = useMeantMove()
  const typedIndex = items.findIndex(({ typed }) => typed)
  // Without a typed row the index is -1, and `slice(0, -1)` would drop the last item. With a typed
  // item at position 2 of 4, rows 0 and 1 scroll, 2 is pinned and 3 is left out.
  const rows = typedIndex < 0 ? items : items.slice(0, typedIndex)
  // Undefined for an index of -1, so nothing is pinned.
  const pinned = items[typedIndex]

  useEffect(() => {
    // A negative index means that no row is current. The effect depends on the index alone, so new
    // items under the same index don't scroll the list.
    if (index >= 0) showCurrentRow(listRef.current?.querySelector('[data-selected="true"]'))
  }, [index])

  // Builds both the scrolling rows and the pinned one, so that ids, selection and handlers follow
  // the same numbering.
  const row = (item: OptionListItem, rowIndex: number) => (
    <button
      type="button"
      role="option"
      id={id && `${id}-${rowIndex}`}
      tabIndex={-1}
      disabled={item.disabled}
      aria-selected={rowIndex === index}
      data-selected={rowIndex === index}
      className="flex min-h-8 w-full items-center gap-2 rounded-sm px-2 py-1 text-left not-disabled:hover:bg-ink/5 disabled:opacity-50 data-[selected=true]:bg-ink/10 [&_svg]:size-4 [&_svg]:shrink-0"
      onMouseMove={() => !item.disabled && rowIndex !== index && isMeantMove() && onHover?.(rowIndex)}
      onClick={() => onSelect(rowIndex)}
    >
      {item.typed ? <Plus className="text-ink-soft" /> : item.icon}
      <span className="min-w-0 flex-1">
        {/* Wraps, since medicines often differ only in their last word */}
        <span className="line-clamp-3 wrap-anywhere">
          {item.typed ? `Add “${item.label}” as typed` : item.label}
        </span>
        {item.body && <span className="block truncate text-xs text-ink-soft">{item.body}</span>}
      </span>
      {item.selected && <Check className="text-primary" />}
    </button>
  )

  return (
    <AnchoredDropdown open className="flex max-h-72 flex-col" {...dropdown}>
      <div
        ref={listRef}
        id={id}
        role="listbox"
        tabIndex={-1}
        aria-label={heading ?? 'Options'}
        data-option-list
        className={cn('flex min-h-0 flex-col', dropdown.fitContent && 'max-w-115 min-w-60')}
        onMouseDown={(event) => {
          // Keeps the focus where it is, such as in the text field, when a row is pressed. The
          // click still follows.
          event.preventDefault()
          // React events bubble from a portal to the component's React ancestors, which would
          // otherwise handle this press as their own. Native capture listeners on the document
          // have already seen it.
          event.stopPropagation()
        }}
      >
        <div data-option-rows className="min-h-0 overflow-y-auto overscroll-contain p-1 empty:hidden">
          {emptyText && !rows.length && <div className="px-2 py-1.5 text-ink-faint">{emptyText}</div>}
          {heading && (
            <div className={caption}>
              {headingIcon}
              {heading}
            </div>
          )}
          {rows.map((item, rowIndex) => (
            <Fragment key={item.key}>
              {item.group && item.group !== rows[rowIndex - 1]?.group && (
                <div className={caption}>{item.group}</div>
              )}
              {row(item, rowIndex)}
            </Fragment>
          ))}
        </div>
        <div data-option-pinned className="shrink-0">
          {pinned && (
            <div className={cn('p-1', rows.length > 0 && 'border-t')}>{row(pinned, typedIndex)}</div>
          )}
          {footer && <div className="px-3 py-1.5 text-xs text-ink-soft">{footer}</div>}
          <div className="border-t">
            <KeyHintBar hints={hints} />
          </div>
        </div>
      </div>
    </AnchoredDropdown>
  )
}
