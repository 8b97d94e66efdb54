/*
 * Renders the building blocks of an editor toolbar: a divider, a button that runs one catalogue
 * item, and a dropdown that lists groups of such items. A press or a selection ends in `exec` with
 * the item's command and payload, and nothing here keeps state of its own. The menu prevents the
 * default of a mouse press on its trigger, so that the press doesn't take the focus, and asks
 * `exec` to focus the editor when it closes.
 */
import { ChevronDown } from 'lucide-react'
import { Fragment, memo, type ReactNode } from 'react'
import { isInTextField, pressHandlers } from '@/core/input'
import {
  Button,
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  Hint,
} from '@/core/ui'
import type { ExecCommand } from '../component/commands'
import type { MenuItem } from '../insert/catalogue'

export const ToolbarDivider = () => <span aria-hidden className="mx-1 h-4 shrink-0 border-l" />

interface ToolbarButtonProps {
  item: MenuItem
  exec: ExecCommand
  /** Undefined for a button that toggles nothing. */
  active?: boolean
  disabled?: boolean
}

/**
 * Memoised, so that a toolbar redrawn for a new state redraws just the buttons whose props differ.
 * This depends on the caller passing the same `item` and `exec` objects each time.
 */
export const ToolbarButton = memo(function ToolbarButton({
  item,
  exec,
  active,
  disabled,
}: ToolbarButtonProps) {
  return (
    <Hint text={item.title} side="bottom">
      <Button
        variant="quiet"
        size="icon-sm"
        aria-label={item.title}
        aria-pressed={active}
        disabled={disabled}
        className="-outline-offset-2 aria-pressed:bg-background-primary-subtle aria-pressed:text-foreground-primary-default"
        {...pressHandlers(() => exec(item.command, item.payload))}
      >
        <item.icon />
      </Button>
    </Hint>
  )
})

interface MenuGroup {
  items: MenuItem[]
  hideIcons?: boolean
  /**
   * Disables this group's items alone, while `disabled` on the whole menu keeps it from opening.
   */
  disabled?: boolean
}

interface ToolbarMenuProps {
  label: string
  showTooltip?: boolean
  /** Without an icon the trigger shows `text`, or else the label, and a chevron. */
  icon?: ReactNode
  /**
   * When it differs from the label, both are read out, as in "Text style: Heading 2".
   */
  text?: string
  /**
   * Empty groups are dropped before the separators are placed, so no separator starts or ends the
   * list. A group is keyed by its first item, so two groups must not begin with the same one.
   */
  groups: MenuGroup[]
  exec: ExecCommand
  align?: 'start' | 'end'
  disabled?: boolean
  className?: string
}

export function ToolbarMenu(props: ToolbarMenuProps) {
  const { label, showTooltip, icon, text = label, groups, exec, align = 'start', disabled, className } = props

  // Runs when the menu closes. Without `preventDefault` the focus would go to the trigger, and
  // typing would not continue in the note.
  const returnFocus = (event: Event) => {
    event.preventDefault()
    // Unless it has moved on: into a field that was clicked, another menu, or a section that was just inserted
    const { activeElement } = document
    if (!isInTextField(activeElement) && !activeElement?.closest('[role="menu"]')) exec('focus')
  }

  return (
    <DropdownMenu modal={false}>
      <Hint text={showTooltip && label} side="bottom">
        <DropdownMenuTrigger asChild disabled={disabled}>
          <Button
            variant="quiet"
            size={icon ? 'icon-sm' : 'sm'}
            aria-label={text === label ? label : `${label}: ${text}`}
            className={cn(
              '-outline-offset-2 aria-expanded:bg-hover',
              !icon && 'justify-between gap-1 px-2',
              className,
            )}
            onMouseDown={(event) => event.preventDefault()}
          >
            {icon ?? (
              <>
                <span className="truncate">{text}</span>
                <ChevronDown className="size-3.5" />
              </>
            )}
          </Button>
        </DropdownMenuTrigger>
      </Hint>
      <DropdownMenuContent data-editor-popup align={align} onCloseAutoFocus={returnFocus}>
        {groups
          .filter(({ items }) => items.length)
          .map(({ items, hideIcons, disabled }, index) => (
            <Fragment key={items[0]?.key}>
              {index > 0 && <DropdownMenuSeparator />}
              {items.map((item) => (
                <DropdownMenuItem
                  key={item.key}
                  disabled={disabled}
                  onSelect={() => exec(item.command, item.payload)}
                >
                  {!hideIcons && <item.icon />}
                  {item.title}
                </DropdownMenuItem>
              ))}
            </Fragment>
          ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
