/*
 * Styles the Radix checkbox for its three states: unchecked, checked and indeterminate. The state
 * itself is kept or passed on by Radix, and the styles read it from `data-state`.
 */
import { Check, Minus } from 'lucide-react'
import { Checkbox as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

export function Checkbox({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  // Radix shows the indicator only when the box is checked or indeterminate. Both icons are in it,
  // and the `group` class on the root lets each show or hide itself by the root's state.
  return (
    <Primitive.Root
      className={cn(
        'group inline-grid size-4 shrink-0 place-items-center rounded-xs border border-line-strong bg-surface',
        'text-primary-foreground transition-colors not-disabled:hover:border-ink-faint',
        'disabled:cursor-not-allowed disabled:opacity-50',
        'data-[state=checked]:border-primary data-[state=checked]:bg-primary',
        'data-[state=indeterminate]:border-primary data-[state=indeterminate]:bg-primary',
        className,
      )}
      {...props}
    >
      <Primitive.Indicator>
        <Check strokeWidth={3} className="size-3 group-data-[state=indeterminate]:hidden" />
        <Minus strokeWidth={3} className="hidden size-3 group-data-[state=indeterminate]:block" />
      </Primitive.Indicator>
    </Primitive.Root>
  )
}
