import type { Locator } from 'playwright-core'

/** Waits until the element has the focus and shows it. */
export const waitForFocus = (element: Locator) =>
  element.and(element.page().locator(':focus-visible')).waitFor()
