/*
 * Small building blocks for the panel's chrome: a quiet icon button in two sizes, and a tooltip
 * around a single element.
 */
import type { ComponentProps, ReactElement, ReactNode } from 'react'
import { Button, cn, TooltipContent, TooltipRoot, TooltipTrigger, type ButtonProps } from '@/core/ui'

/**
 * `props` is spread last, so a caller may replace the quiet variant, as Send does with `primary`;
 * `size` only adds a class.
 */
export function AskAiIconButton({
  size = 'md',
  className,
  ...props
}: Omit<ButtonProps, 'size'> & { size?: 'md' | 'sm' }) {
  return (
    <Button
      variant="quiet"
      size="icon-sm"
      className={cn(size === 'sm' && 'size-6.5', className)}
      {...props}
    />
  )
}

interface LabelTooltipProps {
  label: ReactNode
  side?: ComponentProps<typeof TooltipContent>['side']
  children: ReactElement
}

export function LabelTooltip({ label, side = 'bottom', children }: LabelTooltipProps) {
  return (
    <TooltipRoot>
      <TooltipTrigger>{children}</TooltipTrigger>
      <TooltipContent side={side} sideOffset={8}>
        {label}
      </TooltipContent>
    </TooltipRoot>
  )
}
