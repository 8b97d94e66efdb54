/*
 * Renders text in one of a fixed set of looks, each with a default element that the caller can
 * replace.
 */
import { memo, type ElementType, type HTMLAttributes } from 'react'
import { cn } from '@/core/ui'

/**
 * Each entry is the default element, then its classes; `as const` keeps them as a pair of
 * literals.
 */
const variants = {
  heading: ['p', 'text-base font-semibold'],
  subheading: ['p', 'font-medium'],
  body: ['p', 'text-sm'],
  label: ['span', 'text-xs font-medium text-ink-soft'],
  muted: ['p', 'text-ink-soft'],
  caption: ['span', 'text-xs text-ink-soft'],
  hint: ['span', 'text-xs text-ink-faint'],
  eyebrow: ['p', 'text-[11px] font-semibold tracking-wide text-ink-faint uppercase'],
} as const

interface TypographyProps extends HTMLAttributes<HTMLElement> {
  variant: keyof typeof variants
  /** Another element with the same look. */
  as?: ElementType
}

export const Typography = memo(function Typography({ variant, as, className, ...props }: TypographyProps) {
  const [element, look] = variants[variant]
  // A capitalised name is needed for JSX to treat it as a variable, not as a tag.
  const Element = as ?? element
  return <Element className={cn(look, className)} {...props} />
})
