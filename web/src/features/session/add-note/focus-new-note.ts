import { sleep } from '@common/sleep.ts'
import { isInTextField } from '@/core/ui'
import { getOpenEditor } from '@/features/note'

const POLL_MS = 50
const MAX_POLLS = 100

/** Puts the caret into a new note as soon as its editor takes it, unless the doctor has gone on to another field. */
export async function focusNewNote(sessionId: string, documentId: string): Promise<void> {
  for (let polls = 0; polls < MAX_POLLS; polls++) {
    const { activeElement } = document
    if (isInTextField(activeElement)) return
    // A menu that is still closing would take the focus back
    if (!activeElement?.closest('[role=dialog], [role=alertdialog]'))
      getOpenEditor(sessionId, documentId)?.getEditor()?.commands.focus()
    await sleep(POLL_MS)
  }
}
