import type { ComponentProps } from 'react'
import { cn } from './cn'

/** A circle with a person's initials or an icon. Hidden from screen readers, since the name is shown next to it. */
export function Avatar({ className, ...props }: ComponentProps<'span'>) {
  return (
    <span
      aria-hidden
      className={cn(
        'grid size-8 shrink-0 place-items-center rounded-full bg-background-primary-subtle',
        'text-xs font-semibold text-foreground-primary-default select-none [&_svg]:size-4',
        className,
      )}
      {...props}
    />
  )
}
