/**
 * The HTML of one rendered note, or null if it is not mounted. The workspace keeps every opened note in the page, so
 * only the editor of the note with this id is copied; without an id, that of the visible note.
 */
export function captureRenderedNote(documentId?: string): string | null {
  const panel = [...document.querySelectorAll<HTMLElement>('[data-print-content] [data-note-id]')].find(
    (one) => (documentId ? one.dataset['noteId'] === documentId : !one.hidden),
  )
  const surface = panel?.querySelector('.ProseMirror')
  if (!surface) return null

  // Serialising keeps attributes, but not what was typed into a field. Cloning the note first would double the time.
  for (const input of surface.querySelectorAll<HTMLInputElement>('input:not([type=checkbox])'))
    setAttribute(input, 'value', input.value)
  for (const area of surface.querySelectorAll('textarea')) setAttribute(area, 'data-print-value', area.value)
  return surface.innerHTML
}

/** Writes only if the value changed, since the editor observes its own DOM. */
function setAttribute(element: Element, name: string, value: string): void {
  if (element.getAttribute(name) !== value) element.setAttribute(name, value)
}
