import { useId, useRef, useState, type ComponentProps, type KeyboardEvent } from 'react'
import { CHOOSE_HINTS, OptionListPopup, type OptionListItem } from '../../popups'
import { arrowStep, wrapAround } from './list-keys'

interface MenuButtonProps extends ComponentProps<'button'> {
  items: readonly OptionListItem[]
  onOpen: () => void
  onPick: (index: number) => void
}

/** A button that opens a list to choose from, and keeps the focus meanwhile. */
export function MenuButton({ items, onOpen, onPick, ...button }: MenuButtonProps) {
  const listId = useId()
  const buttonRef = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  /** -1 unless the typed text finds one item. */
  const [highlight, setHighlight] = useState(0)
  const typed = useRef('')
  /** The first arrow key after typed text goes here, as in the lists under text fields. */
  const firstFound = useRef(-1)
  const close = () => setOpen(false)

  function pick(index: number) {
    close()
    onPick(index)
  }

  function onKeyDown(event: KeyboardEvent) {
    const { key } = event
    const step = arrowStep(key)
    const isErased = key === 'Backspace'
    // The space bar closes the list unless it goes on with a word
    const isTyped = key.length === 1 && (key !== ' ' || !!typed.current) && !event.ctrlKey && !event.metaKey
    if (!open || !(step || isErased || isTyped || key === 'Enter' || key === 'Escape')) return
    event.preventDefault()
    event.stopPropagation()
    if (isErased || isTyped) {
      typed.current = isErased ? typed.current.slice(0, -1) : typed.current + key.toLowerCase()
      const text = typed.current
      const found = items.filter(({ label }) => {
        const name = label.toLowerCase()
        // "Weight" finds "Body weight", but "PR" is the pulse rate and no "pressure"
        return name.startsWith(text) || (text.length > 2 && name.includes(` ${text}`))
      })
      firstFound.current = items.indexOf(found[0]!)
      // "Sugar" may be the fasting or the random one
      setHighlight(found.length === 1 ? firstFound.current : -1)
    } else if (step) {
      setHighlight(firstFound.current >= 0 ? firstFound.current : wrapAround(highlight + step, items.length))
      firstFound.current = -1
    } else if (key === 'Escape') close()
    else if (highlight >= 0) pick(highlight)
  }

  return (
    <>
      <button
        ref={buttonRef}
        type="button"
        aria-haspopup="menu"
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        onClick={({ currentTarget }) => {
          currentTarget.focus()
          typed.current = ''
          firstFound.current = -1
          setHighlight(0)
          setOpen(!open)
          if (!open) onOpen()
        }}
        onKeyDown={onKeyDown}
        onBlur={close}
        {...button}
      />
      {open && (
        <OptionListPopup
          id={listId}
          anchorRef={buttonRef}
          fitContent
          items={items}
          index={highlight}
          hints={CHOOSE_HINTS}
          onSelect={pick}
          onHover={setHighlight}
          onDismiss={close}
        />
      )}
    </>
  )
}
