/**
 * Shared parts of the kit's pickers. Their lists are popovers of core/ui, and so also work inside a modal
 * dialog, which would take pointer events and Escape from any other portal.
 */
import { Check, ChevronDown } from 'lucide-react'
import { useEffect, useState, type ComponentProps, type ReactNode } from 'react'
import { cn, controlLook, menuItem, PopoverContent, PopoverTrigger } from '@/core/ui'

/** Whether a list is open, with its search text. A resize of the window closes it, and closing empties the search. */
export function useFloatingList() {
  // Null while the list is closed.
  const [query, setQuery] = useState<string | null>(null)
  const open = query !== null
  useEffect(() => {
    if (!open) return undefined
    const close = () => setQuery(null)
    window.addEventListener('resize', close)
    return () => window.removeEventListener('resize', close)
  }, [open])
  return {
    open,
    onOpenChange: (isOpen: boolean) => setQuery(isOpen ? '' : null),
    query: query ?? '',
    setQuery,
  }
}

/** As wide as its field and below it. "data-mr-portal" tells other popups that a press here is not outside. */
export function FloatingList({
  maxHeight,
  className,
  ...props
}: ComponentProps<typeof PopoverContent> & { maxHeight: number }) {
  return (
    <PopoverContent
      data-mr-portal
      aria-label="Options"
      align="start"
      avoidCollisions={false}
      style={{ maxHeight: `min(${maxHeight}px, var(--radix-popover-content-available-height))` }}
      className={cn('flex w-(--radix-popover-trigger-width) flex-col gap-1 p-1', className)}
      {...props}
    />
  )
}

interface FieldButtonProps extends ComponentProps<'button'> {
  /** The choice; the placeholder shows without one. */
  text: string | undefined
  placeholder?: string
  active?: boolean
  leading?: ReactNode
  trailing?: ReactNode
}

/** Looks like a field, and opens the popover around it. */
export function FieldButton({
  text,
  placeholder,
  active,
  leading,
  trailing,
  className,
  ...props
}: FieldButtonProps) {
  return (
    <PopoverTrigger
      aria-haspopup="listbox"
      className={cn(
        controlLook,
        'flex h-9 items-center gap-2 text-left [&_svg]:size-4 [&_svg]:shrink-0 [&_svg]:text-ink-faint',
        active && 'border-primary/50 bg-primary/5',
        className,
      )}
      {...props}
    >
      {leading}
      <span className={cn('flex-1 truncate', !text && 'text-ink-faint')}>{text || placeholder}</span>
      {trailing === undefined ? <ChevronDown aria-hidden /> : trailing}
    </PopoverTrigger>
  )
}

export function ListButton({ className, ...props }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={cn(
        menuItem,
        'w-full shrink-0 text-left not-disabled:hover:bg-ink/10 focus-visible:bg-ink/10 disabled:opacity-50',
        className,
      )}
      {...props}
    />
  )
}

export interface ListOption {
  value: string
  label: string
}

interface OptionListProps {
  options: readonly ListOption[]
  chosen: readonly (string | null | undefined)[]
  onChoose: (value: string) => void
  multiple?: boolean
  /** Disables the options that are not chosen. */
  isFull?: boolean
  emptyText?: string
}

export function OptionList({ options, chosen, onChoose, multiple, isFull, emptyText }: OptionListProps) {
  if (options.length === 0)
    return emptyText && <p className="px-2 py-3 text-center text-ink-faint">{emptyText}</p>
  return (
    <div role="listbox" aria-multiselectable={multiple} className="min-h-0 overflow-y-auto">
      {options.map(({ value, label }) => {
        const isChosen = chosen.includes(value)
        return (
          <ListButton
            key={value}
            role="option"
            aria-selected={isChosen}
            disabled={isFull && !isChosen}
            onClick={() => onChoose(value)}
          >
            <span className="flex-1 truncate">{label}</span>
            {isChosen && <Check aria-hidden className="text-primary" />}
          </ListButton>
        )
      })}
    </div>
  )
}
