/*
 * Two parts for tools in the search row: an icon button that opens a popover, and a full-width
 * choice button to put inside one. ToolPopover owns the open state and hands its content a
 * function to close it. ToolChoice holds no state and draws its tick from isChosen.
 */
import { Check } from 'lucide-react'
import { useState, type ComponentProps, type ReactNode } from 'react'
import { Button, cn, Hint, Popover, PopoverContent, PopoverTrigger } from '@/core/ui'

interface ToolPopoverProps {
  label: string
  icon: ReactNode
  /** True when this tool has changed the list from its default. */
  isActive: boolean
  className?: string
  /**
   * Called on each render, also while the popover is closed. A choice that should shut the popover
   * has to call close itself.
   */
  children: (close: () => void) => ReactNode
}

/** An icon button of the search row, with its popover. */
export function ToolPopover({ label, icon, isActive, className, children }: ToolPopoverProps) {
  const [isOpen, setIsOpen] = useState(false)
  // The tint shows for an active or an open tool, the dot only for an active one, so opening a
  // popover doesn't look like a changed list.
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <Hint text={!isOpen && label}>
        <PopoverTrigger asChild>
          <Button
            variant="quiet"
            size="icon-sm"
            aria-label={label}
            className={cn((isActive || isOpen) && 'bg-primary/10 text-foreground-primary-default')}
          >
            {icon}
            {isActive && <span className="absolute top-0 right-0 size-1.5 rounded-full bg-primary" />}
          </Button>
        </PopoverTrigger>
      </Hint>
      <PopoverContent
        align="start"
        aria-label={label}
        className={cn('max-h-(--radix-popover-content-available-height) overflow-y-auto p-1', className)}
      >
        {children(() => setIsOpen(false))}
      </PopoverContent>
    </Popover>
  )
}

export const toolRow =
  'flex h-8 w-full cursor-pointer items-center gap-2 rounded-sm px-2 -outline-offset-2 hover:bg-hover'

/** One of several choices, of which the current one is ticked. */
export function ToolChoice({
  isChosen,
  children,
  ...button
}: { isChosen: boolean } & ComponentProps<'button'>) {
  // The other button props are spread last, so a className passed in replaces these classes
  // instead of joining them.
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      className={cn(toolRow, '[&_svg]:size-4', isChosen && 'font-medium text-foreground-primary-default')}
      {...button}
    >
      {children}
      {isChosen && <Check aria-hidden className="ml-auto" />}
    </button>
  )
}
