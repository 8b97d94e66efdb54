/**
 * A crash loses what was typed since the last save. As long as there is such text, the names of its notes are kept on
 * this computer, so that the next page can tell the doctor where to look.
 */
import { isRecord } from '@common/is-record.ts'
import { crashNote } from '@/core/crash-note'
import { getHost } from '@/core/platform'
import { isUnsaved, useAppStore, type AppStore } from '@/core/store'
import { toast } from '@/core/ui'

const crashList = crashNote('unsaved-typing')

/** The name of a lock that shows other windows that this page is alive. It ends with the page. */
const page = `nalvoscribe-page:${crypto.randomUUID()}`

const write = (notes: string[]) => crashList.write({ page, notes })

const unsavedNotes = ({ sessionV2ContentById }: AppStore): string[] =>
  Object.values(sessionV2ContentById).flatMap(({ ui, documents, patient_details }) =>
    Object.entries(ui.save_status_by_doc)
      .filter(([, status]) => isUnsaved(status))
      .map(([key]) => {
        const note = documents.find(({ document_id }) => document_id === key)
        const name = key === 'context' ? 'Session Context' : note?.document_name || 'a note'
        return patient_details?.username ? `${name} (${patient_details.username})` : name
      }),
  )

export const hasUnsavedTyping = () => unsavedNotes(useAppStore.getState()).length > 0

/** Warns about an earlier page's unsaved text, and lists this page's until the returned function is called. */
export function watchUnsavedTyping(): (() => void) | undefined {
  if (getHost() !== 'desktop') return undefined
  reportLostTyping().catch((error: unknown) => console.error('Lost text could not be looked for:', error))
  void navigator.locks.request(page, { ifAvailable: true }, (lock) => lock && new Promise(() => {}))

  let listed = ''
  const list = (notes: string[]) => {
    if (notes.join() === listed) return
    listed = notes.join()
    write(notes)
  }
  const unsubscribe = useAppStore.subscribe((state, before) => {
    if (state.sessionV2ContentById !== before.sessionV2ContentById) list(unsavedNotes(state))
  })
  // Whoever leaves the page in the usual way has been asked about unsaved text
  const forget = () => list([])
  window.addEventListener('pagehide', forget)
  return () => {
    unsubscribe()
    window.removeEventListener('pagehide', forget)
  }
}

async function reportLostTyping(): Promise<void> {
  const stored = await crashList.read()
  const { held = [] } = await navigator.locks.query()
  if (!isRecord(stored) || held.some(({ name }) => name === stored['page'])) return
  const notes = stored['notes'] as string[]
  if (!notes.length) return
  write([])
  toast.warning('NalvoScribe closed unexpectedly', {
    id: 'lost-typing',
    description: `What you typed last in ${notes.join(' and ')} may be missing. Please check it.`,
    untilDismissed: true,
  })
}
