import { toast } from '@/core/ui'

const UNDO_MS = 8000
let shown = 0

/** Resolves to true if the doctor takes the deletion of a note back, or to false after some seconds. */
export const offerUndo = (name: string): Promise<boolean> =>
  new Promise((resolve) => {
    const id = `deleted-note-${shown++}`
    const end = (isTakenBack: boolean) => {
      clearTimeout(timer)
      window.removeEventListener('beforeunload', keepDeleted)
      toast.dismiss(id)
      resolve(isTakenBack)
    }
    const keepDeleted = () => end(false)
    const timer = setTimeout(keepDeleted, UNDO_MS)
    window.addEventListener('beforeunload', keepDeleted)
    const action = { label: 'Restore', onClick: () => end(true) }
    toast.info(`“${name}” was deleted`, { id, action, untilDismissed: true })
  })
