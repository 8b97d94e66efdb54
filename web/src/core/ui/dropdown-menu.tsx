/*
 * Gives the Radix dropdown menu the shared floating panel and item styles. Root and trigger are
 * passed on as they are, while the other parts merge the caller's className after their own.
 */
import { Check } from 'lucide-react'
import { DropdownMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'
import { floatingPanel, menuItem } from './overlay'

export const DropdownMenu = Primitive.Root
export const DropdownMenuTrigger = Primitive.Trigger

/**
 * Props come after the defaults, so a caller can change the offset of 4 or the padding of 8. The
 * height is capped at the space Radix measures, so a long menu scrolls.
 */
export function DropdownMenuContent({ className, ...props }: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        sideOffset={4}
        collisionPadding={8}
        className={cn(
          floatingPanel,
          'max-h-(--radix-dropdown-menu-content-available-height) min-w-44 overflow-y-auto p-1',
          className,
        )}
        {...props}
      />
    </Primitive.Portal>
  )
}

interface DropdownMenuItemProps extends ComponentProps<typeof Primitive.Item> {
  variant?: 'default' | 'destructive'
}

export function DropdownMenuItem({ variant = 'default', className, ...props }: DropdownMenuItemProps) {
  // Radix sets data-highlighted for pointer and keyboard alike, so one style covers both.
  const colours =
    variant === 'destructive'
      ? 'text-danger data-highlighted:bg-danger-soft data-highlighted:text-danger-strong'
      : 'data-highlighted:bg-ink/10 [&_svg]:text-ink-soft'
  return <Primitive.Item className={cn(menuItem, colours, className)} {...props} />
}

/**
 * The wide right padding keeps the text clear of the check mark, which is positioned absolutely.
 */
export function DropdownMenuCheckboxItem({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.CheckboxItem>) {
  return (
    <Primitive.CheckboxItem className={cn(menuItem, 'pr-8 data-highlighted:bg-ink/10', className)} {...props}>
      {children}
      <Primitive.ItemIndicator className="absolute right-2 text-primary">
        <Check />
      </Primitive.ItemIndicator>
    </Primitive.CheckboxItem>
  )
}

export function DropdownMenuLabel({ className, ...props }: ComponentProps<typeof Primitive.Label>) {
  return <Primitive.Label className={cn('px-2 py-1.5 text-xs text-ink-faint', className)} {...props} />
}

/**
 * The negative margin cancels the panel's padding, so the line runs from edge to edge.
 */
export function DropdownMenuSeparator() {
  return <Primitive.Separator className="-mx-1 my-1 border-t" />
}
