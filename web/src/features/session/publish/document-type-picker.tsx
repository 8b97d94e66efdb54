/*
 * A combobox whose focus stays on the button while the list is open. One nullable row number holds
 * both whether the list is open and which row is highlighted, and keyboard, pointer and blur all
 * go through it. The chosen type belongs to the parent, which learns of it through `onChange`.
 */
import { ChevronDown } from 'lucide-react'
import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react'
import { Button, cn } from '@/core/ui'
import { CHOOSE_HINTS, OptionListPopup } from '@/features/editor/popups'
import { PUBLISH_DOCUMENT_TYPES as TYPES } from '@/features/note/publish'

export function DocumentTypePicker({ value, onChange }: { value: string; onChange: (id: string) => void }) {
  const listId = useId()
  const button = useRef<HTMLButtonElement>(null)
  /** The highlighted row; null while the list is closed. */
  const [index, setIndex] = useState<number | null>(null)
  const isOpen = index !== null
  // -1 for a value that is not in the list: the button then shows its placeholder, and opening
  // starts at row 0.
  const chosenIndex = TYPES.findIndex(({ id }) => id === value)
  const open = () => setIndex(Math.max(0, chosenIndex))
  const close = () => setIndex(null)

  // Caught on the window, before the dialog would close on it.
  useEffect(() => {
    // Listens only while the list is open, so that Escape reaches the dialog again once it is
    // closed.
    if (!isOpen) return undefined
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      setIndex(null)
    }
    window.addEventListener('keydown', onKeyDown, true)
    return () => window.removeEventListener('keydown', onKeyDown, true)
  }, [isOpen])

  const choose = (row: number) => {
    close()
    onChange(TYPES[row]!.id)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const move = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    // Wraps around at both ends: with 3 types, up from row 0 gives (0 - 1 + 3) % 3 = 2. Adding the
    // length keeps the result from being negative.
    if (move && isOpen) setIndex((index + move + TYPES.length) % TYPES.length)
    else if (move) open()
    else if (event.key === 'Enter' && isOpen) choose(index)
    else return
    // Reached only for keys handled above. Without it, Enter would also click the button and open
    // the list again; on a closed list Enter is left to that click.
    event.preventDefault()
  }

  return (
    <>
      <Button
        ref={button}
        variant="outline"
        role="combobox"
        aria-label="Document type"
        aria-haspopup="listbox"
        aria-controls={listId}
        aria-expanded={isOpen}
        aria-activedescendant={isOpen ? `${listId}-${index}` : undefined}
        className={cn('h-7 w-48 justify-between px-2.5', chosenIndex < 0 && 'text-ink-faint')}
        onClick={() => {
          // Safari does not focus a button on click, and without focus neither the arrow keys nor
          // the closing blur would arrive.
          button.current?.focus()
          if (isOpen) close()
          else open()
        }}
        onBlur={close}
        onKeyDown={onKeyDown}
      >
        {TYPES[chosenIndex]?.name ?? 'Select type'}
        <ChevronDown className="text-ink-faint" />
      </Button>
      {isOpen && (
        <OptionListPopup
          id={listId}
          anchorRef={button}
          items={TYPES.map(({ id, name }) => ({ key: id, label: name, selected: id === value }))}
          index={index}
          hints={CHOOSE_HINTS}
          onSelect={choose}
          onHover={setIndex}
          onDismiss={close}
        />
      )}
    </>
  )
}
