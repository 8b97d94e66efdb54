/** True while the caret is in a field outside the panel. What arrives in the panel must then leave the focus alone. */
export function isTypingElsewhere(): boolean {
  const focused = document.activeElement
  const isInField = focused?.closest('input, textarea, .ProseMirror')
  return Boolean(isInField && !focused?.closest('[data-slot=ask-ai-panel]'))
}
