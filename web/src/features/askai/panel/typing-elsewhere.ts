import { isInTextField } from '@/core/input'

/** True while the caret is in a field outside the panel. What arrives in the panel must then leave the focus alone. */
export function isTypingElsewhere(): boolean {
  const { activeElement } = document
  return isInTextField(activeElement) && !activeElement!.closest('[data-slot=ask-ai-panel]')
}
