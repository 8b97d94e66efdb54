import type { MouseEvent } from 'react'

/**
 * Ignores the second click of a double click. For a button that replaces another in the same spot, as Stop replaces
 * Start, and as the next row's Delete does when a row goes.
 */
export const singleClick = (act: () => void) => (event: MouseEvent) => {
  if (event.detail < 2) act()
}
