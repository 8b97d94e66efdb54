/*
 * Opens a menu from a button, where an item either runs an action and closes the menu or shows a
 * sub-panel in the same popover. OverflowMenu owns the open state; MenuBody tracks the item whose
 * panel is open and a stack of panels pushed over it. React events bubble through portals to the
 * parent components, so clicks and key presses are stopped at the popover.
 */
import { ChevronLeft, EllipsisVertical } from 'lucide-react'
import { useEffect, useRef, useState, type ReactNode, type SyntheticEvent } from 'react'
import { Button, Popover, PopoverContent, PopoverTrigger } from '@/core/ui'
import { ListButton } from './floating-list'

interface SubPanelControls {
  /** Returns to the items. */
  back: () => void
  close: () => void
  /** Shows another panel on top; those below keep their state. */
  push: (panel: ReactNode) => void
  pop: () => void
}

export interface OverflowMenuItem {
  /**
   * Must be unique in the menu, as the open sub-panel is found by it.
   */
  key: string
  label: string
  icon?: ReactNode
  destructive?: boolean
  /** Receives the bounds of the menu's button. */
  onSelect?: (trigger: DOMRect) => void
  /**
   * Takes precedence over `onSelect`. It is called as a plain function on each render while open,
   * so hooks belong in a component it returns, not in the function itself.
   */
  subPanel?: (controls: SubPanelControls) => ReactNode
}

interface OverflowMenuProps {
  items: readonly OverflowMenuItem[]
  label?: string
}

/** The menu usually sits in a row that opens on a click. */
const keepFromRow = (event: SyntheticEvent) => event.stopPropagation()

export function OverflowMenu({ items, label = 'More options' }: OverflowMenuProps) {
  const [open, setOpen] = useState(false)
  const trigger = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    if (!open) return undefined
    // Scroll events of inner elements don't bubble, hence the capturing listener. Scrolling inside
    // a popup is ignored, or a long sub-panel would close its own menu.
    const onScroll = ({ target }: Event) => {
      if (!(target instanceof Element && target.closest('[data-mr-portal]'))) setOpen(false)
    }
    window.addEventListener('scroll', onScroll, true)
    return () => window.removeEventListener('scroll', onScroll, true)
  }, [open])

  function select(item: OverflowMenuItem) {
    setOpen(false)
    // The button stays mounted when the menu closes, so the ref is set here.
    item.onSelect?.(trigger.current!.getBoundingClientRect())
  }

  // While the popover is closing it takes no pointer events, so a second quick click can't select
  // an item again.
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild aria-haspopup="menu" onClick={keepFromRow}>
        <Button ref={trigger} variant="quiet" size="icon-sm" aria-label={label}>
          <EllipsisVertical />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        data-mr-portal
        align="end"
        aria-label={label}
        className="min-w-44 p-1 data-[state=closed]:pointer-events-none"
        onClick={keepFromRow}
        onKeyDown={keepFromRow}
      >
        <MenuBody items={items} onSelect={select} close={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

interface MenuBodyProps extends Pick<OverflowMenuProps, 'items'> {
  onSelect: (item: OverflowMenuItem) => void
  close: () => void
}

/** Unmounted with the menu, which resets its open panels. */
function MenuBody({ items, onSelect, close }: MenuBodyProps) {
  // Holding the key, not the item, lets the panel follow new `items`; if its item disappears, the
  // list shows again.
  const [openKey, setOpenKey] = useState<string | null>(null)
  const [stack, setStack] = useState<ReactNode[]>([])
  const subPanel = items.find(({ key }) => key === openKey)?.subPanel

  if (!subPanel)
    return (
      <div role="menu">
        {items.map((item) => (
          <ListButton
            key={item.key}
            role="menuitem"
            className={
              item.destructive ? 'text-danger not-disabled:hover:bg-danger-soft' : '[&_svg]:text-ink-soft'
            }
            onClick={() => (item.subPanel ? setOpenKey(item.key) : onSelect(item))}
          >
            {item.icon}
            {item.label}
          </ListButton>
        ))}
      </div>
    )

  const controls: SubPanelControls = {
    close,
    // Emptying the stack as well keeps old pushed panels from covering the next sub-panel.
    back: () => {
      setOpenKey(null)
      setStack([])
    },
    push: (panel) => setStack((panels) => [...panels, panel]),
    pop: () => setStack((panels) => panels.slice(0, -1)),
  }
  // All panels stay mounted and only the last is visible. With one pushed, depth 0 is hidden and
  // depth 1 shows. Panels are added and removed at the end only, so the index is a stable key.
  return (
    <>
      <ListButton
        autoFocus
        className="text-ink-soft"
        onClick={stack.length > 0 ? controls.pop : controls.back}
      >
        <ChevronLeft aria-hidden />
        Back
      </ListButton>
      {[subPanel(controls), ...stack].map((panel, depth) => (
        <div key={depth} hidden={depth < stack.length} className="mt-1 border-t pt-1">
          {panel}
        </div>
      ))}
    </>
  )
}
