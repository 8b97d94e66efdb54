import type { MouseEvent } from 'react'

/** For a card or a row that a click selects: the controls inside it handle their own clicks. */
export const isClickOnControl = ({ target }: MouseEvent): boolean =>
  (target as Element).closest('a, button, label') !== null
