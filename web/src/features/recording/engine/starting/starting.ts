import { create } from 'zustand'
import { sessionOf, useAppStore } from '@/core/store'
import { firstIdOf } from '../session/create-session'
import { sessionToRecord, type Choice, type Start } from './session-to-record'

/** Sessions that get an audio file or a pasted transcript. A recording beside it would be refused, or mixed with it. */
export const sessionsWithUpload = new Set<string>()

/** Sessions whose deletion is under way. It would delete a recording or a note that is begun in them, too. */
export const sessionsBeingDeleted = new Set<string>()

/** Which session a start records, of those that this page knows. Null for a new one. */
export function chooseSession(start: Start): Choice | null {
  const sessions = Object.entries(useAppStore.getState().sessionV2ContentById)
  return sessionToRecord(
    start,
    sessions.filter(([id]) => !sessionsWithUpload.has(id) && !sessionsBeingDeleted.has(id)),
  )
}

/**
 * The sessions of the starts in progress, each from the press until its recording runs or has failed. Empty for one that is
 * still to be found or created.
 */
const useStarts = create<string[]>(() => [])

export async function whileStarting(start: () => Promise<void>, sessionId = ''): Promise<void> {
  const id = firstIdOf(sessionId)
  useStarts.setState((starts) => [...starts, id], true)
  await start().finally(() => useStarts.setState((starts) => starts.toSpliced(starts.indexOf(id), 1), true))
}

export const isStarting = () => useStarts.getState().length > 0

/** Whether the page should say that a recording is starting, and take no second start. */
export function useIsStarting(sessionId: string): boolean {
  const startsOnceCreated = useAppStore(
    ({ autoStartRecording }) => autoStartRecording && !sessionOf(sessionId)?.created_at,
  )
  const isOwn = useStarts((starts) => {
    const known = starts.filter(Boolean)
    return known.length > 0 ? known.includes(firstIdOf(sessionId)) : starts.length > 0
  })
  return isOwn || startsOnceCreated
}
