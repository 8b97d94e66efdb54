/*
 * Styles the Radix switch, which supplies the state and behaviour; the caller's props go to its
 * root.
 */
import { Switch as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

export function Switch({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  // The thumb's travel fills the track: in Tailwind's spacing units, 9 wide less 0.5 padding on
  // either side less the thumb's 4 leaves 4, hence `translate-x-4`.
  return (
    <Primitive.Root
      className={cn(
        'inline-flex h-5 w-9 shrink-0 items-center rounded-full bg-line-strong px-0.5 transition-colors',
        'disabled:cursor-not-allowed disabled:opacity-50 data-[state=checked]:bg-primary',
        className,
      )}
      {...props}
    >
      <Primitive.Thumb className="size-4 rounded-full bg-surface shadow-control transition-transform data-[state=checked]:translate-x-4" />
    </Primitive.Root>
  )
}
