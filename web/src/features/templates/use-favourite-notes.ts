import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import { SerialQueue } from '@common/serial-queue.ts'
import { keepPageDuring, withAuthRetry } from '@/core/request'
import { useAppStore, type FavouriteNote } from '@/core/store'
import { ensureServerListsKnown, readServerLists, scribeConfigQueryKey } from '@/core/user-config'
import { scribeService } from '@/features/recording/engine'

export interface FavouriteNoteListItem {
  document_id: string
  document_name: string
  added_at: FavouriteNote['added_at']
}

/** The notes that the doctor keeps as starting points. Both writes resolve to true on success. */
export function useFavouriteNotes() {
  const stored = useAppStore((state) => state.appConfig.notes_ids)
  const client = useQueryClient()
  return useMemo(() => {
    const list = stored ?? []
    return {
      notes: list.map(({ id, name, added_at }): FavouriteNoteListItem => ({
        document_id: id,
        document_name: name,
        added_at,
      })),
      isNoteSaved: (documentId: string) => list.some(({ id }) => id === documentId),
      saveNote: (id: string, name: string) =>
        changeFavourite(client, id, { id, name, added_at: new Date().toISOString() }),
      removeNote: (id: string) => changeFavourite(client, id),
    }
  }, [stored, client])
}

/**
 * For the question before a session is deleted: a favourite is the note itself, and could no longer be inserted. Also for a
 * session that has not been loaded, whose notes are unknown.
 */
export const useFavouriteLoss = (sessionId = ''): string =>
  useAppStore(({ appConfig, sessionV2ContentById }) => {
    const session = sessionV2ContentById[sessionId]
    const notes = session?.created_at ? session.documents : null
    const mayBeIn = ({ id }: FavouriteNote) => !notes || notes.some(({ document_id }) => document_id === id)
    return appConfig.notes_ids?.some(mayBeIn) ? 'Any favourite notes in it are deleted too.' : ''
  })

const writes = new SerialQueue()

const currentList = () => useAppStore.getState().appConfig.notes_ids ?? []

/** Sets or removes one entry in the store, and leaves the current state of the others alone. */
function putEntry(id: string, entry?: FavouriteNote, index = Infinity): void {
  const { appConfig, setAppConfig } = useAppStore.getState()
  const others = currentList().filter((other) => other.id !== id)
  setAppConfig({ ...appConfig, notes_ids: entry ? others.toSpliced(index, 0, entry) : others })
}

/** The server takes the whole list, so writes go one at a time, each on top of the list that the server holds then. */
function changeFavourite(client: QueryClient, id: string, entry?: FavouriteNote): Promise<boolean> {
  const save = async () => {
    if (!(await ensureServerListsKnown())) return false
    const index = currentList().findIndex((other) => other.id === id)
    const before = currentList()[index]
    if (Boolean(before) === Boolean(entry)) return true

    putEntry(id, entry)
    if (!(await readServerLists()) || !(await sendWith(id, entry))) {
      putEntry(id, before, index)
      return false
    }
    await client.invalidateQueries({ queryKey: scribeConfigQueryKey() })
    // An earlier read of the configuration may have reached the store meanwhile
    putEntry(id, entry)
    return true
  }
  return keepPageDuring(() => writes.run(save))
}

async function sendWith(id: string, entry?: FavouriteNote): Promise<boolean> {
  putEntry(id, entry)
  const request = { request_type: 'user', data: { notes_ids: currentList() } }
  const label = entry ? 'update config - save note' : 'update config - remove note'
  const response = await withAuthRetry(() => scribeService.updateConfig(request), label).catch(() => null)
  return response?.ok === true
}
