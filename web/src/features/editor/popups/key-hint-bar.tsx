/**
 * Draws keyboard hints in one line, from a ready-made list or one of the caller's own. The hints
 * are text only and bind no keys, so a list has to agree with what the popup's owner handles.
 */
export interface KeyHint {
  key: string
  action: string
}

/**
 * What `OptionListPopup` shows when it is given no hints.
 */
export const DEFAULT_OPTION_HINTS: readonly KeyHint[] = [
  { key: '↑ ↓', action: 'move' },
  { key: 'Enter', action: 'accept' },
  { key: 'Tab', action: 'next' },
]

export const COMPLETE_HINTS: readonly KeyHint[] = [
  { key: '↑↓', action: 'choose' },
  { key: 'Tab', action: 'complete' },
  { key: 'Esc', action: 'close' },
]

export const CHOOSE_HINTS: readonly KeyHint[] = [
  { key: '↑↓', action: 'choose' },
  { key: 'Esc', action: 'close' },
]

export const INSERT_MENU_HINTS: readonly KeyHint[] = [
  { key: '↑↓', action: 'Navigate' },
  { key: '↵', action: 'Insert' },
  { key: 'Esc', action: 'Close' },
]

export const BACK_HINTS: readonly KeyHint[] = [
  { key: 'Arrows', action: 'move' },
  { key: 'Enter', action: 'select' },
  { key: 'Esc', action: 'back' },
]

/**
 * `key` is also the React key, so it must be unique within a list; two keys with one action share
 * an entry. The line doesn't wrap, and what doesn't fit is cut off.
 */
export function KeyHintBar({ hints }: { hints: readonly KeyHint[] }) {
  return (
    <div className="flex items-center gap-1.5 overflow-hidden px-2 py-1.5 text-[11px] whitespace-nowrap text-ink-faint select-none">
      {hints.map(({ key, action }) => (
        <span key={key} className="flex items-center gap-0.75">
          <kbd className="rounded-xs border bg-sunken px-1 font-sans text-[10px] leading-4 text-ink-soft">
            {key}
          </kbd>
          {action}
        </span>
      ))}
    </div>
  )
}
