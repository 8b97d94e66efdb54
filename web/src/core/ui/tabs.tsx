/*
 * Gives the Radix tabs the app's look. The root and the content panels are passed on unstyled, and
 * Radix links each trigger to the panel with the same `value`.
 */
import { Tabs as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

export const Tabs = Primitive.Root
export const TabsContent = Primitive.Content

export function TabsList({ className, ...props }: ComponentProps<typeof Primitive.List>) {
  return <Primitive.List className={cn('flex gap-1 border-b', className)} {...props} />
}

/**
 * The negative bottom margin lays the trigger's border over the list's own line, so the active
 * tab's colour covers it.
 */
export function TabsTrigger({ className, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      className={cn(
        '-mb-px flex h-9 items-center gap-2 rounded-t-sm border-b-2 border-transparent px-3 font-medium text-ink-soft',
        'transition-colors hover:text-ink focus-visible:-outline-offset-2 disabled:cursor-not-allowed disabled:opacity-50',
        'data-[state=active]:border-primary data-[state=active]:text-ink [&_svg]:size-4',
        className,
      )}
      {...props}
    />
  )
}
