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

  // Serialising keeps attributes, but not what was typed into a field.
  const copy = surface.cloneNode(true) as Element
  const copiedFields = copy.querySelectorAll('input, textarea')
  surface
    .querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')
    .forEach((field, index) => {
      const copied = copiedFields[index]!
      if (field instanceof HTMLTextAreaElement) copied.setAttribute('data-print-value', field.value)
      else if (field.type === 'checkbox') copied.toggleAttribute('checked', field.checked)
      else copied.setAttribute('value', field.value)
    })
  return copy.innerHTML
}
