const ACTING_KEYS = ['Enter', 'Escape', 'Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight']

/**
 * While an input method composes text, as for Hindi, these keys choose or cancel its words. They reach no other
 * listener, or Enter would also add a section, and Escape close a dialog.
 */
export function leaveKeysToComposition(): void {
  window.addEventListener(
    'keydown',
    (event) => event.isComposing && ACTING_KEYS.includes(event.key) && event.stopPropagation(),
    true,
  )
}
