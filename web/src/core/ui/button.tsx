/*
 * Builds the class names of a button from its variant and size, and puts them on a real button or,
 * with `asChild`, on the child element. By default it is a primary button of medium size.
 */
import { cva, type VariantProps } from 'class-variance-authority'
import { Slot } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

/**
 * A disabled button fades unless it is also `aria-busy`, which keeps a spinner in it at full
 * strength. The link variant marks its height and padding as important, because the classes of the
 * size are applied as well and would set both.
 */
const buttonLook = cva(
  [
    'relative inline-flex shrink-0 items-center justify-center gap-2 rounded-md border border-transparent',
    'font-medium whitespace-nowrap transition-colors select-none',
    'disabled:cursor-not-allowed disabled:not-aria-busy:opacity-50 [&_svg]:shrink-0 [&_svg:not([class*=size-])]:size-4',
  ],
  {
    variants: {
      variant: {
        primary:
          'bg-primary text-primary-foreground shadow-control not-disabled:hover:bg-primary-600 not-disabled:active:bg-primary-700',
        outline:
          'border-line-strong/60 bg-surface text-ink shadow-control not-disabled:hover:border-line-strong not-disabled:hover:bg-sunken not-disabled:active:bg-hover',
        quiet: 'text-ink-soft not-disabled:hover:bg-hover not-disabled:hover:text-ink',
        destructive:
          'bg-danger text-on-danger shadow-control not-disabled:hover:bg-danger-strong not-disabled:active:bg-danger-strong',
        link: 'h-auto! px-0! text-foreground-primary-default underline-offset-4 not-disabled:hover:underline',
      },
      size: {
        sm: 'h-7 px-2.5 text-xs',
        md: 'h-9 px-3.5 text-sm',
        lg: 'h-11 px-5 text-base',
        icon: 'size-9',
        'icon-sm': 'size-7',
      },
    },
    defaultVariants: { variant: 'primary', size: 'md' },
  },
)

export interface ButtonProps extends ComponentProps<'button'>, VariantProps<typeof buttonLook> {
  /** Applies the button's styles to its only child, such as a link. */
  asChild?: boolean
}

/** A button with only an icon needs an `aria-label`. */
export function Button({ variant, size, className, asChild, ...props }: ButtonProps) {
  const look = cn(buttonLook({ variant, size }), className)
  // A button inside a form submits it by default, hence `type="button"`. It stands before the
  // spread, so a caller can still pass "submit".
  return asChild ? (
    <Slot.Root className={look} {...props} />
  ) : (
    <button type="button" className={look} {...props} />
  )
}
