import type { MouseEvent } from 'react'

/**
 * For a button that takes another one's place, such as the end of a recording that of its start: it takes no notice
 * of the second click of a double click on the one before.
 */
export const singleClick = (act: () => void) => (event: MouseEvent) => {
  if (event.detail < 2) act()
}
