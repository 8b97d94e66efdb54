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
  const [highlight, setHighlight] = useState(0)
  const close = () => setOpen(false)

  function pick(index: number) {
    close()
    onPick(index)
  }

  function onKeyDown(event: KeyboardEvent) {
    const step = arrowStep(event.key)
    if (!open || !(step || event.key === 'Enter' || event.key === 'Escape')) return
    event.preventDefault()
    event.stopPropagation()
    if (step) setHighlight(wrapAround(highlight + step, items.length))
    else if (event.key === 'Enter') pick(highlight)
    else close()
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
