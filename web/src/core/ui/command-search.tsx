import { Command } from 'cmdk'
import { Search } from 'lucide-react'
import type { ComponentProps } from 'react'

/** The search row at the top of a cmdk list. */
export function CommandSearch(props: ComponentProps<typeof Command.Input>) {
  return (
    <div className="flex items-center gap-2 border-b px-3">
      <Search aria-hidden className="size-4 text-ink-faint" />
      <Command.Input className="h-9 w-full bg-transparent outline-none" {...props} />
    </div>
  )
}
