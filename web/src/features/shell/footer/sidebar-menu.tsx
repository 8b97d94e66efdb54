/*
 * The building blocks of the footer's menus: a popover panel with a titled header, and the entries
 * that go into it. Both are controlled from outside. The panel reports opening and closing through
 * onOpenChange, and an entry only calls its onClick, so closing the menu after a choice is the
 * caller's task.
 */
import { X } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import {
  Button,
  cn,
  Hint,
  Popover,
  PopoverAnchor,
  PopoverClose,
  PopoverContent,
  PopoverTrigger,
} from '@/core/ui'

interface SidebarMenuPanelProps {
  /**
   * Serves as the button's hint and as the accessible name of the panel.
   */
  label: string
  /** The footer button that opens it. */
  trigger: ReactElement
  /** The row of footer buttons, which the panel opens above or beside. */
  anchor: HTMLElement | null
  isCollapsed: boolean
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  header: ReactNode
  children: ReactNode
}

export function SidebarMenuPanel(props: SidebarMenuPanelProps) {
  const { isCollapsed, isOpen, anchor } = props
  // The panel is placed against the whole row and not the button that opened it, so the trigger
  // width variable gives the row's width and the open menu spans the footer. Beside the collapsed
  // rail that width would be too small, hence the fixed one. On the first render anchor is still
  // null, and the trigger serves as the anchor.
  return (
    <Popover open={isOpen} onOpenChange={props.onOpenChange}>
      <Hint text={!isOpen && props.label} side={isCollapsed ? 'right' : 'top'}>
        <PopoverTrigger asChild>{props.trigger}</PopoverTrigger>
      </Hint>
      {anchor && <PopoverAnchor virtualRef={{ current: anchor }} />}
      <PopoverContent
        aria-label={props.label}
        side={isCollapsed ? 'right' : 'top'}
        align={isCollapsed ? 'end' : 'start'}
        sideOffset={isCollapsed ? 14 : 6}
        className={cn('p-0', isCollapsed ? 'w-56' : 'w-(--radix-popover-trigger-width)')}
      >
        <header className="flex items-center gap-2 border-b py-2 pr-1.5 pl-3 font-medium">
          {props.header}
          <PopoverClose asChild>
            <Button variant="quiet" size="icon-sm" aria-label="Close" className="ml-auto">
              <X />
            </Button>
          </PopoverClose>
        </header>
        <div className="flex flex-col p-1">{props.children}</div>
      </PopoverContent>
    </Popover>
  )
}

interface SidebarMenuItemProps {
  icon: ReactNode
  label: string
  onClick: () => void
  variant?: 'default' | 'destructive'
  trailing?: ReactNode
}

export function SidebarMenuItem({
  icon,
  label,
  onClick,
  variant = 'default',
  trailing,
}: SidebarMenuItemProps) {
  // The label takes the free space, which pushes trailing to the right edge. A destructive entry
  // sets no icon colour, so its icon follows the red text.
  return (
    <Button
      variant="quiet"
      onClick={onClick}
      className={cn(
        'h-8 justify-start px-2 font-normal -outline-offset-2',
        variant === 'destructive'
          ? 'text-danger not-disabled:hover:bg-danger-soft not-disabled:hover:text-danger-strong'
          : 'text-ink [&_svg]:text-ink-soft',
      )}
    >
      {icon}
      <span className="flex-1 text-left">{label}</span>
      {trailing}
    </Button>
  )
}
