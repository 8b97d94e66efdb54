/*
 * Styles the Radix radio group as a column of labelled items.
 */
import { RadioGroup as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

export function RadioGroup({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root className={cn('flex flex-col gap-2', className)} {...props} />
}

/**
 * The label wraps the button, so a click on the text selects it too. The className goes to the
 * label, while the other props go to the radio itself.
 */
export function RadioItem({ className, children, ...props }: ComponentProps<typeof Primitive.Item>) {
  return (
    <label className={cn('flex items-center gap-2', props.disabled && 'text-ink-faint', className)}>
      <Primitive.Item
        className="grid size-4 shrink-0 place-items-center rounded-full border border-line-strong bg-surface not-disabled:hover:border-ink-faint data-[state=checked]:border-primary"
        {...props}
      >
        <Primitive.Indicator className="size-2 rounded-full bg-primary" />
      </Primitive.Item>
      {children}
    </label>
  )
}
