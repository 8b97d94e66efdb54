/** By the id of the note that they are for. */
const fields = new Map<string, HTMLTextAreaElement>()
let awaitedNotes = 0

/** True while the service creates a note that will take what the doctor types. */
export const isTypingAhead = () => awaitedNotes > 0

/**
 * Takes what the doctor types while the service creates a note. The note's editor then fetches it. If there will be no
 * note, resolves to the text.
 */
export async function typeAhead(newNote: Promise<string | null>): Promise<string> {
  const field = document.createElement('textarea')
  field.className = 'sr-only'
  field.setAttribute('aria-label', 'New note')
  // It may wait for the note to be opened, and Tab must not stop there
  field.tabIndex = -1
  document.body.append(field)
  field.focus({ preventScroll: true })
  awaitedNotes++
  const id = await newNote.finally(() => awaitedNotes--)
  if (id) fields.set(id, field)
  else field.remove()
  return id ? '' : field.value.trim()
}

/** True until the note's editor has taken the text. */
export const hasTypedAhead = (noteId: string) => fields.has(noteId)

/** Null if nobody waited for this note. */
export function takeTypedAhead(noteId: string): { lines: string[]; hasFocus: boolean } | null {
  const field = fields.get(noteId)
  if (!field) return null
  fields.delete(noteId)
  const taken = {
    lines: field.value ? field.value.split('\n') : [],
    hasFocus: document.activeElement === field,
  }
  field.remove()
  return taken
}
