/*
 * Draws a core/ui button with an icon, named by its label and wrapped in a tooltip unless that is
 * turned off.
 */
import type { ComponentProps, ReactNode } from 'react'
import { Button, cn } from '@/core/ui'
import { Tooltip } from './tooltip'

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'color'> {
  icon: ReactNode
  label: string
  /** True, the default, uses the label as the tooltip. */
  tooltip?: boolean | string
  variant?: 'outline' | 'ghost'
  size?: 'sm' | 'md'
  /** Shown beside the icon. */
  sublabel?: string
  color?: 'muted'
}

/**
 * Used without a sublabel: "sm" becomes "icon-sm", while with one it stays "sm" to leave room for
 * text.
 */
const squareSizes = { sm: 'icon-sm', md: 'icon' } as const

export function IconButton({
  icon,
  label,
  tooltip = true,
  variant = 'outline',
  size = 'md',
  sublabel,
  color,
  className,
  ...props
}: IconButtonProps) {
  // False or an empty string gives no tip, and the bare button is returned.
  const tip = tooltip === true ? label : tooltip
  const button = (
    <Button
      aria-label={label}
      variant={variant === 'ghost' ? 'quiet' : 'outline'}
      size={sublabel ? size : squareSizes[size]}
      className={cn(color === 'muted' && 'text-ink-faint', className)}
      {...props}
    >
      {icon}
      {sublabel}
    </Button>
  )
  if (!tip) return button
  // The button takes the focus itself, so the wrapper must not add a second tab stop.
  return (
    <Tooltip content={tip} focusable={false}>
      {button}
    </Tooltip>
  )
}
