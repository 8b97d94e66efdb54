/*
 * Builds a styled Radix select from an array of options. The caller holds the chosen id in value
 * and gets the new one through onSelectionChange. Props that are not named in the signature land
 * on the trigger button, which is the element a label or an error message must refer to.
 */
import { Check, ChevronDown } from 'lucide-react'
import { Select } from 'radix-ui'
import type { ReactNode } from 'react'
import { cn } from './cn'
import { controlLook } from './control'
import { floatingPanel, menuItem } from './overlay'

interface SelectOption {
  /**
   * Must be unique and not empty: it is the React key and the item's value, and Radix refuses an
   * item with an empty value.
   */
  id: string
  name: string
  /**
   * Stands outside ItemText, so it shows in the list but is not copied into the closed trigger.
   */
  desc?: string | undefined
  /** Shown before the name in the list. */
  marker?: ReactNode
  className?: string | undefined
}

interface OptionSelectProps {
  name?: string
  value: string | undefined
  /**
   * When empty, one disabled item with emptyMessage takes their place, so the list still opens
   * with something to read.
   */
  options: readonly SelectOption[]
  onSelectionChange: (id: string) => void
  placeholder?: string
  emptyMessage?: string
  side?: 'top' | 'bottom'
  /**
   * Pass false to keep the list on its given side even where space is short.
   */
  avoidCollisions?: boolean
  disabled?: boolean
  /**
   * This and the aria props match what Field hands to its control, so they can be spread straight
   * on.
   */
  id?: string
  className?: string
  'aria-label'?: string
  'aria-describedby'?: string | undefined
  'aria-invalid'?: true | undefined
  'aria-required'?: true | undefined
}

/** A select for a short list of options. */
export function OptionSelect({
  name,
  value,
  options,
  onSelectionChange,
  placeholder = 'Select option',
  emptyMessage = 'No options available.',
  side,
  avoidCollisions,
  disabled,
  className,
  ...trigger
}: OptionSelectProps) {
  // An undefined value becomes an empty string, which keeps the select controlled and makes Radix
  // show the placeholder.
  return (
    <Select.Root name={name} value={value ?? ''} onValueChange={onSelectionChange} disabled={disabled}>
      <Select.Trigger
        className={cn(
          controlLook,
          'group flex h-9 items-center justify-between gap-2 text-left data-placeholder:text-ink-faint',
          className,
        )}
        {...trigger}
      >
        <span className="truncate">
          <Select.Value placeholder={placeholder} />
        </span>
        <ChevronDown aria-hidden className="size-4 shrink-0 text-ink-faint" />
      </Select.Trigger>
      <Select.Portal>
        <Select.Content
          position="popper"
          sideOffset={4}
          collisionPadding={8}
          side={side}
          avoidCollisions={avoidCollisions}
          className={cn(
            floatingPanel,
            'max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) overflow-hidden',
          )}
        >
          <Select.Viewport className="max-h-80 max-w-[max(24rem,var(--radix-select-trigger-width))] p-1">
            {options.map((option) => (
              <Select.Item
                key={option.id}
                value={option.id}
                // Named by all of its text, the description too
                aria-labelledby={undefined}
                className={cn(menuItem, 'pr-8 data-highlighted:bg-ink/10', option.className)}
              >
                {option.marker}
                <span>
                  <Select.ItemText>{option.name}</Select.ItemText>
                  {option.desc && <span className="block text-xs text-ink-soft">{option.desc}</span>}
                </span>
                <Select.ItemIndicator className="absolute right-2 text-primary">
                  <Check />
                </Select.ItemIndicator>
              </Select.Item>
            ))}
            {options.length === 0 && (
              <Select.Item value="no-options" disabled className={menuItem}>
                <Select.ItemText>{emptyMessage}</Select.ItemText>
              </Select.Item>
            )}
          </Select.Viewport>
        </Select.Content>
      </Select.Portal>
    </Select.Root>
  )
}
