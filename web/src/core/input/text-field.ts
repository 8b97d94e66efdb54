const TEXT_FIELD = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

/** Whether the doctor may be typing there: the element is a field, or anywhere in a text that can be edited. */
export const isInTextField = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(TEXT_FIELD) !== null

/**
 * True while the caret is in a field of the open tab. What opens by itself would hide that field, so it only appears, and the
 * doctor opens it.
 */
export const isCaretInTab = () =>
  isInTextField(document.activeElement) && document.activeElement!.closest('main [role=tabpanel]') !== null
