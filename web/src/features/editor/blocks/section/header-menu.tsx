/*
 * Renders a button that opens a dropdown of actions for mouse and keyboard. Focus stays on the
 * button while the menu is open, so a single key handler there moves a highlight, and the entries
 * themselves are kept out of the tab order. A pick closes the menu before it runs the action. The
 * menu also closes when the button loses focus, on a press outside, or when the dropdown dismisses
 * itself.
 */
import { ChevronDown } from 'lucide-react'
import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { pressHandlers } from '@/core/input'
import { Button, cn } from '@/core/ui'
import { AnchoredDropdown, useOutsidePress } from '../../popups'
import { arrowStep, wrapAround } from '../shared/list-keys'

interface HeaderMenuEntry {
  /**
   * Also serves as the React key, so labels must be unique within one menu.
   */
  label: string
  /** Small text on the right. */
  note?: string
  separated?: boolean
  act: () => void
}

interface HeaderMenuProps {
  children: ReactNode
  entries: HeaderMenuEntry[]
  title?: string
  className?: string
  menuClassName: string
}

export const headerButton = 'h-6 gap-1 px-2'

/** An entry picked with the mouse leaves the focus where its result is, or else on no text. */
export function HeaderMenu({ children, entries, title, className, menuClassName }: HeaderMenuProps) {
  const buttonRef = useRef<HTMLButtonElement>(null)
  const menuRef = useRef<HTMLDivElement>(null)
  const [open, setOpen] = useState(false)
  // -1 stands for no highlight. Enter then finds no entry, and `pick` just closes the menu.
  const [highlight, setHighlight] = useState(-1)
  const close = () => setOpen(false)
  useOutsidePress(open, [buttonRef, menuRef], close)

  const pick = (entry?: HeaderMenuEntry) => {
    close()
    entry?.act()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const step = arrowStep(event.key)
    // While the menu is closed no key is intercepted, so Enter still presses the button and opens
    // it.
    if (!open || !(step || event.key === 'Enter' || event.key === 'Escape')) return
    // Without this, Enter would also click the button and toggle the menu again.
    event.preventDefault()
    if (step) setHighlight(wrapAround(highlight + step, entries.length))
    else pick(event.key === 'Enter' ? entries[highlight] : undefined)
  }

  return (
    <>
      <Button
        ref={buttonRef}
        variant="quiet"
        size="sm"
        title={title}
        aria-haspopup="menu"
        aria-expanded={open}
        className={cn(headerButton, 'aria-expanded:bg-hover', className)}
        onMouseDown={(event) => event.preventDefault()}
        onClick={({ currentTarget, detail }) => {
          // The prevented mouse down keeps the button from taking focus, so it is given here. The
          // key handler and closing on blur both depend on it.
          currentTarget.focus()
          // A click made with the keyboard has a `detail` of 0 and starts on the first entry; a
          // mouse click has at least 1 and starts without a highlight.
          setHighlight(detail === 0 ? 0 : -1)
          setOpen(!open)
        }}
        onKeyDown={onKeyDown}
        onBlur={close}
      >
        {children}
        <ChevronDown className={cn('size-3.5', open && 'rotate-180')} />
      </Button>
      <AnchoredDropdown
        ref={menuRef}
        anchorRef={buttonRef}
        open={open}
        align="right"
        fitContent
        className="max-h-72"
        onDismiss={close}
      >
        <div role="menu" className={cn('p-1', menuClassName)}>
          {entries.map((entry, index) => (
            <div key={entry.label} className={cn(entry.separated && '-mx-1 mt-1 border-t px-1 pt-1')}>
              <button
                type="button"
                role="menuitem"
                tabIndex={-1}
                className={cn(
                  'flex min-h-8 w-full items-center justify-between gap-4 rounded-sm px-2 text-left hover:bg-ink/10',
                  index === highlight && 'bg-ink/10',
                )}
                {...pressHandlers(() => {
                  // The blur has to come before the action, or it would take away the focus that
                  // the action has just set.
                  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
                  pick(entry)
                })}
              >
                {entry.label}
                {entry.note && (
                  <span className="text-[10px] tracking-wide text-ink-faint uppercase">{entry.note}</span>
                )}
              </button>
            </div>
          ))}
        </div>
      </AnchoredDropdown>
    </>
  )
}
