/*
 * Renders a short label in a span. The tone picks the border, background and text colours
 * together, and is neutral if none is given.
 */
import { cva, type VariantProps } from 'class-variance-authority'
import type { ComponentProps } from 'react'
import { cn } from './cn'

const badgeLook = cva(
  'inline-flex h-5 items-center gap-1 rounded-sm border px-1.5 text-xs font-medium whitespace-nowrap [&_svg]:size-3',
  {
    variants: {
      tone: {
        neutral: 'border-line bg-sunken text-ink-soft',
        primary: 'border-primary/25 bg-primary/10 text-foreground-primary-default',
        success: 'border-success-line bg-success-soft text-success-strong',
        warning: 'border-warning-line bg-warning-soft text-warning-strong',
        danger: 'border-danger-line bg-danger-soft text-danger-strong',
        info: 'border-info-line bg-info-soft text-info-strong',
      },
    },
    defaultVariants: { tone: 'neutral' },
  },
)

interface BadgeProps extends ComponentProps<'span'>, VariantProps<typeof badgeLook> {}

export function Badge({ tone, className, ...props }: BadgeProps) {
  // `tone` is taken out of the props so that it does not end up as an attribute of the span. The
  // caller's classes come last and win over conflicting ones.
  return <span className={cn(badgeLook({ tone }), className)} {...props} />
}
