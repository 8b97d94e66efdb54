/*
 * Shows a small glyph that opens a popover with the spoken text while the pointer is over either
 * of the two. Both share one set of hover handlers and one timer: leaving starts a delayed close,
 * and entering the other one in time cancels it.
 */
import { AudioLines } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Popover, PopoverAnchor, PopoverContent } from '@/core/ui'

/** Time for the pointer to get from the glyph to the popover. */
const CLOSE_DELAY_MS = 100

/**
 * Radix moves focus into a popover on opening and back on closing. As this one opens on hover,
 * that would pull the doctor out of the field they are typing in.
 */
const keepFocusWhereItIs = (event: Event) => event.preventDefault()

/** What was said in the consultation, for checking the cell against. */
export function HeardInSession({ text }: { text: string }) {
  const [open, setOpen] = useState(false)
  const glyphRef = useRef<HTMLSpanElement>(null!)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // A close still pending when the cell goes away is dropped.
  useEffect(() => () => clearTimeout(timer.current), [])
  const hover = {
    onPointerEnter() {
      clearTimeout(timer.current)
      setOpen(true)
    },
    onPointerLeave() {
      timer.current = setTimeout(() => setOpen(false), CLOSE_DELAY_MS)
    },
  }
  return (
    <>
      <span ref={glyphRef} data-no-print {...hover}>
        <AudioLines aria-label={`Heard in session: ${text}`} className="scribe-cell-icon text-primary" />
      </span>
      {open && (
        <Popover open>
          <PopoverAnchor virtualRef={glyphRef} />
          <PopoverContent
            aria-label="Heard in session"
            align="start"
            className="w-64"
            onOpenAutoFocus={keepFocusWhereItIs}
            onCloseAutoFocus={keepFocusWhereItIs}
            {...hover}
          >
            <div className="mb-1 flex items-center gap-1.5 text-[11px] font-semibold tracking-wide text-ink-soft uppercase">
              <AudioLines className="size-3.5" />
              Heard in session
            </div>
            “{text}”
          </PopoverContent>
        </Popover>
      )}
    </>
  )
}
