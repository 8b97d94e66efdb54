/*
 * Loads the two lists behind copying a note from an earlier visit: the patient's sessions, page by
 * page, and the notes of one session. Each list has its own status and its own ref that marks the
 * latest request, and a response is used only if its request is still that one. Nothing is fetched
 * until the caller asks, although both lists start out as loading.
 */
import { useRef, useState } from 'react'
import { withAuthRetry } from '@/core/request'
import type { SessionDocument } from '@/core/store'
import { scribeService, splitSessionDocuments } from '@/features/recording/engine'
import { fetchPatientSessions, type SessionHistoryEntry } from '../patient-sessions'

const PAGE_SIZE = 10

export interface LoadedList<T> {
  status: 'loading' | 'loading-more' | 'ready' | 'failed'
  items: T[]
}

const LOADING: LoadedList<never> = { status: 'loading', items: [] }

/**
 * The patient's earlier sessions and the notes of one of them. Responses to superseded requests are dropped.
 */
export function usePastSessionNotes({ sessionId, patientOid }: { sessionId: string; patientOid: string }) {
  const [sessions, setSessions] = useState<LoadedList<SessionHistoryEntry>>(LOADING)
  const [sessionNotes, setSessionNotes] = useState<LoadedList<SessionDocument>>(LOADING)
  // The object is also the identity of the latest request: `loadSessions` puts a new one here and
  // later compares against it.
  const paging = useRef({ count: PAGE_SIZE, canLoadMore: false })
  const notesRequest = useRef(0)

  // The service has no offset, so every page asks for the whole list again.
  async function loadSessions(count: number): Promise<void> {
    // `canLoadMore` stays false until the response is in, so further scrolling can't start the
    // same page twice.
    const request = { count, canLoadMore: false }
    paging.current = request
    const isFirstPage = count === PAGE_SIZE
    // A first page clears the list, while a later one keeps its rows in place until the longer
    // list replaces them.
    setSessions(({ items }) => (isFirstPage ? LOADING : { status: 'loading-more', items }))
    const page = await fetchPatientSessions(
      { sessionId, patientOid, count },
      'get patient session history for copy note',
    )
    if (paging.current !== request) return
    // A failed page leaves this false, so scrolling doesn't repeat the request;
    // `fetchPastSessions` starts again.
    request.canLoadMore = page?.hasMore ?? false
    setSessions(({ items }) =>
      page ? { status: 'ready', items: page.sessions } : { status: 'failed', items },
    )
  }

  async function fetchSessionNotes(pastSessionId: string): Promise<void> {
    const request = ++notesRequest.current
    setSessionNotes(LOADING)
    // A thrown error becomes null and so ends as 'failed', just like a response that isn't ok.
    const response = await withAuthRetry(
      () => scribeService.getSessionDetails(pastSessionId, true, 'v2'),
      'get session details for copy note',
    ).catch(() => null)
    if (notesRequest.current !== request) return
    const documents = response?.ok ? response.data?.['documents'] : null
    setSessionNotes({
      status: Array.isArray(documents) ? 'ready' : 'failed',
      items: splitSessionDocuments(documents).documents,
    })
  }

  return {
    sessions,
    sessionNotes,
    fetchSessionNotes,
    fetchPastSessions: () => void loadSessions(PAGE_SIZE),
    fetchMoreSessions: () => {
      // Asks for 20 sessions after the first 10, then for 30.
      if (paging.current.canLoadMore) void loadSessions(paging.current.count + PAGE_SIZE)
    },
  }
}
