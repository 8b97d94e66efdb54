/*
 * Renders a cmdk item with a tick if it is the chosen one.
 */
import { Command } from 'cmdk'
import { Check } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from './cn'
import { menuItem } from './overlay'

/** An option of a select that can be searched. */
export function CommandOption({
  isSelected,
  children,
  ...props
}: ComponentProps<typeof Command.Item> & { isSelected: boolean }) {
  // `aria-selected` is set by cmdk on the highlighted row, which need not be the chosen one. The
  // padding leaves room for the tick.
  return (
    <Command.Item className={cn(menuItem, 'pr-8 aria-selected:bg-ink/10')} {...props}>
      {children}
      {isSelected && <Check aria-label="Selected" className="absolute right-2 text-primary" />}
    </Command.Item>
  )
}
