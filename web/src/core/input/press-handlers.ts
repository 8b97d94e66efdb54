import type { MouseEvent } from 'react'

/** For a button that acts on the press and leaves the focus where it is. The keyboard's click works too. */
export const pressHandlers = (act: () => void) => ({
  onMouseDown: (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
    if (event.button === 0) act()
  },
  onClick: (event: MouseEvent) => {
    if (event.detail === 0) act()
  },
})
