/**
 * Keeps a keyboard user's place when the focused control is removed, hidden or disabled, which would drop the focus
 * on the body. The focus is parked on the nearest container that is left, or on an element inside it that is marked
 * `data-focus-fallback`, and Tab goes on from there.
 *
 * Never mark a control that acts: a repeated Enter would press it.
 */

import { isInTextField } from './text-field'

/** Lets dialogs, menus and components that place the focus themselves go first. */
const GRACE_MS = 100

let usesKeyboard = false

/** The last focused element and its ancestors, for the page and for each overlay; the latest last. */
let trails: HTMLElement[][] = []
let stopWatching = () => {}
let timer: ReturnType<typeof setTimeout> | undefined

/** Returns the function that stops it. */
export function startFocusRecovery(): () => void {
  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  document.addEventListener('keydown', () => (usesKeyboard = true), options)
  document.addEventListener('pointerdown', () => (usesKeyboard = false), options)
  document.addEventListener(
    'focusin',
    ({ target }) => target instanceof HTMLElement && track(target),
    options,
  )
  document.addEventListener('focusout', scheduleRecovery, options)
  return () => {
    listening.abort()
    stopWatching()
    clearTimeout(timer)
    trails = []
  }
}

/** Takes a keyboard user's focus to the page, unless they have gone on to type or to open a dialog. */
export function focusMainContent(): void {
  const main = document.querySelector('main')
  const { activeElement } = document
  const isBusy =
    isInTextField(activeElement) ||
    activeElement?.closest(':is([role=dialog], [role=alertdialog])[data-state=open]')
  if (main && usesKeyboard && !isBusy) parkIn(main)
}

function track(element: HTMLElement): void {
  if (isDialogOfLostControl(element)) return scheduleRecovery()
  const trail: HTMLElement[] = []
  for (let at: HTMLElement | null = element; at && at !== document.body; at = at.parentElement) trail.push(at)
  trails = [...trails.filter((old) => old.at(-1)?.isConnected && old.at(-1) !== trail.at(-1)), trail]

  // Chromium doesn't always send `focusout` for an element that is removed or disabled
  stopWatching()
  const size = new ResizeObserver(() => isUsable(element) || scheduleRecovery())
  const state = new MutationObserver(scheduleRecovery)
  size.observe(element)
  state.observe(element, { attributeFilter: ['disabled'] })
  stopWatching = () => {
    size.disconnect()
    state.disconnect()
  }
}

function scheduleRecovery(): void {
  clearTimeout(timer)
  if (usesKeyboard) timer = setTimeout(recover, GRACE_MS)
}

function recover(): void {
  const focused = document.activeElement
  if (!usesKeyboard || (focused !== document.body && !isDialogOfLostControl(focused))) return
  // It was blurred on purpose
  const last = trails.at(-1)?.[0]
  if (!last || isUsable(last)) return
  for (const [, ...ancestors] of trails.toReversed()) {
    // In editable text, Enter would change the note
    if (ancestors.some((container) => !container.isContentEditable && parkIn(container, last))) return
  }
}

/** A modal dialog takes the focus itself when its focused control goes, and Tab would start again at its top. */
const isDialogOfLostControl = (element: Element | null) =>
  element?.role === 'dialog' &&
  trails.some(([control, ...ancestors]) => ancestors.some((at) => at === element) && !isUsable(control!))

/** Moves on by itself when `lost` is enabled again, or when a fallback appears in a container that was loading. */
function parkIn(container: HTMLElement, lost?: HTMLElement): boolean {
  if (!isUsable(container)) return false
  const better = () =>
    [lost, ...container.querySelectorAll<HTMLElement>('[data-focus-fallback]')].find(
      (element) => element && isUsable(element),
    )
  const place = better() ?? container
  if (!park(place)) return false
  const changes = new MutationObserver(() => {
    const next = better()
    if (document.activeElement !== place) changes.disconnect()
    else if (next && next !== place) park(next)
  })
  changes.observe(container, { subtree: true, childList: true, attributeFilter: ['disabled'] })
  return true
}

/** A container is focusable only while it has the focus, so that clicks on it behave as before. */
function park(element: HTMLElement): boolean {
  const isContainer = element.tabIndex < 0 && !element.hasAttribute('tabindex')
  const release = () => {
    // Switching to another window blurs it too
    if (document.activeElement === element && !document.hasFocus()) return
    element.removeEventListener('blur', release)
    element.removeAttribute('tabindex')
    element.removeAttribute('data-focus-parked')
  }
  if (isContainer) {
    element.tabIndex = -1
    element.setAttribute('data-focus-parked', '')
    element.addEventListener('blur', release)
  }
  element.focus({ preventScroll: true })
  const hasFocus = document.activeElement === element
  if (isContainer && !hasFocus) release()
  return hasFocus
}

const isUsable = (element: HTMLElement) =>
  element.isConnected &&
  !element.matches(':disabled') &&
  !element.closest('[inert]') &&
  element.checkVisibility({ visibilityProperty: true })
