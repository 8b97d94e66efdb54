/*
 * A button toggles a dropdown in which a search field narrows the given sections, and picking one
 * runs its command. The dropdown's content is mounted only while it is open, so each opening
 * starts with an empty query and the first row highlighted. Focus stays in the search field, whose
 * key handler passes keys to the list navigation first and then deals with Escape and Tab itself.
 */
import { ChevronDown, Search } from 'lucide-react'
import { useMemo, useRef, useState, type RefObject } from 'react'
import { Button, cn } from '@/core/ui'
import { AnchoredDropdown, useOutsidePress } from '../popups'
import type { ExecCommand } from '../component/commands'
import { filterMenuItems, type MenuItem } from './catalogue'
import { MenuRows, useListNavigation } from './menu-rows'

interface AddSectionMenuProps {
  sections: readonly MenuItem[]
  onExecCommand: ExecCommand
}

export function AddSectionMenu(props: AddSectionMenuProps) {
  const buttonRef = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button
        ref={buttonRef}
        variant="quiet"
        size="sm"
        aria-label="Add section"
        aria-expanded={open}
        className="gap-1 px-2 -outline-offset-2 aria-expanded:bg-hover aria-expanded:text-ink"
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => setOpen(!open)}
      >
        Add section
        <ChevronDown className={cn('size-3.5', open && 'rotate-180')} />
      </Button>
      {open && <SectionSearch {...props} buttonRef={buttonRef} close={() => setOpen(false)} />}
    </>
  )
}

/**
 * Kept outside the component so that its identity is stable: React calls an inline ref callback
 * again after every render, which would focus the field each time.
 */
const focusOnMount = (input: HTMLInputElement | null) => input?.focus({ preventScroll: true })

function SectionSearch({
  sections,
  onExecCommand,
  buttonRef,
  close,
}: AddSectionMenuProps & { buttonRef: RefObject<Element | null>; close: () => void }) {
  const popupRef = useRef<HTMLDivElement>(null)
  const [query, setQuery] = useState('')
  // The memo is needed for more than speed: the navigation drops its highlight when it gets a new
  // array, so without it each arrow key would end at the first row again.
  const rows = useMemo(() => filterMenuItems(sections, query), [sections, query])
  const navigation = useListNavigation(rows, ({ command, payload }) => {
    close()
    onExecCommand(command, payload)
  })
  // The button counts as inside. Otherwise a press on it would close the menu, and the click that
  // follows would toggle it open again.
  useOutsidePress(true, [buttonRef, popupRef], close)

  return (
    <AnchoredDropdown
      ref={popupRef}
      anchorRef={buttonRef}
      open
      fitContent
      className="flex flex-col"
      onDismiss={close}
    >
      <div className="flex min-w-75 shrink-0 items-center gap-2 px-3">
        <Search className="size-4 text-ink-faint" />
        <input
          ref={focusOnMount}
          aria-label="Search sections"
          placeholder="Search sections"
          className="h-9 min-w-0 flex-1 outline-none"
          value={query}
          onChange={({ target }) => setQuery(target.value)}
          onKeyDown={(event) => {
            if (navigation.onKey(event.key)) event.preventDefault()
            // Escape and Tab both leave the menu and give focus back through the `focus` command.
            if (event.key !== 'Escape' && event.key !== 'Tab') return
            event.preventDefault()
            event.stopPropagation()
            close()
            onExecCommand('focus')
          }}
        />
      </div>
      {rows.length > 0 && (
        <MenuRows rows={rows} navigation={navigation} className="max-h-[min(560px,100vh-280px)] border-t" />
      )}
    </AnchoredDropdown>
  )
}
