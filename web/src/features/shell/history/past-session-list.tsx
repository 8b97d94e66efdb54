/*
 * Lists past sessions under day headings, with the current session on top, and deletes one after a
 * confirmation. The sessions arrive filtered and sorted, are turned into one flat array of
 * headings and rows, and only the rows near the visible part are rendered. Scrolling to the end
 * asks the history for its next page. A deletion goes from a row's menu through the dialog to the
 * service, and leaves the page if that session is still open.
 */
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { useCallback, useMemo, useState } from 'react'
import { sessionRoute } from '@/core/app-constants'
import { useAtRest } from '@/core/input'
import { isUnwrittenSession, sessionOf, useAppStore, useSession, type SessionContent } from '@/core/store'
import { ConfirmDialog, dayLabel, useLatest } from '@/core/ui'
import { useToday } from '@/features/queue'
import { loadSessionDetails } from '@/features/recording/engine'
import { useFavouriteLoss } from '@/features/templates'
import { ListError, ListLoading, ListMessage } from '../controls/list-parts'
import { ScrollList } from '../controls/scroll-list'
import { useOpenPage, useOpenSessionId } from '../sidebar/open-page'
import { deleteSession } from './delete-session'
import { CurrentSessionRow, PastSessionRow, type SessionToDelete } from './session-rows'
import type { PastSessionItem } from './transaction-history'
import { isFoundBy, type SessionHistory } from './use-session-history'

interface PastSessionListProps {
  history: SessionHistory
  /** The history's sessions after the status filter, in the chosen order. */
  sessions: PastSessionItem[]
  /**
   * While true, reaching the end loads more, and the messages for an empty list are held back.
   */
  hasNextPage: boolean
  isStatusFiltered: boolean
  isOldestFirst: boolean
}

/** A string is a heading. */
type Row = string | PastSessionItem | { txn_id: string; isCurrent: true }

const CURRENT_HEADING = 'Current Session'
/**
 * Rows are placed by these heights and not measured, so they must match the styles. A heading with
 * two sessions takes 28 + 2 × 50 = 128 pixels.
 */
const heightOf = (row: Row) => (typeof row === 'string' ? 28 : 50)

/**
 * Groups by day in the order in which the days first occur, as a Map keeps it: two sessions of one
 * day and one of another give heading, row, row, heading, row.
 */
function toRows(sessions: PastSessionItem[], currentId: string): Row[] {
  // The current session has its own row on top. Listed twice, it would also give two rows the same
  // key.
  const listed = sessions.filter(({ txn_id }) => txn_id !== currentId)
  const byDay = new Map<string, Row[]>(
    currentId ? [[CURRENT_HEADING, [{ txn_id: currentId, isCurrent: true }]]] : [],
  )
  for (const session of listed) {
    if (!byDay.has(session.day)) byDay.set(session.day, [])
    byDay.get(session.day)!.push(session)
  }
  return [...byDay].flatMap(([heading, rows]) => [heading, ...rows])
}

/** Shown before a deletion: its row looks like that of an empty session. */
const writtenNotesOf = (session: SessionContent | undefined) =>
  session?.phase === 'idle' && !isUnwrittenSession(session) && 'It has notes, though nothing was recorded'

export function PastSessionList(props: PastSessionListProps) {
  const { history, sessions, hasNextPage, isStatusFiltered } = props
  const { loading, error, isSearching } = history
  // State and not a ref, so that the rows render again once the scrolling element exists.
  const [area, setArea] = useState<HTMLElement | null>(null)
  const [toDelete, setToDelete] = useState<SessionToDelete | null>(null)
  const [isDeleting, setIsDeleting] = useState(false)
  const favouriteLoss = useFavouriteLoss(toDelete?.session.txn_id)
  // With no session chosen, the empty id stands for none, as hooks cannot be skipped.
  const writtenNotes = useSession(toDelete?.session.txn_id ?? '', writtenNotesOf)
  const openPage = useOpenPage()
  const openSessionId = useOpenSessionId()
  // Read after the deletion's await, when the doctor may have opened another session in the
  // meantime.
  const latestOpenId = useLatest(openSessionId)
  const foundId = useAppStore(({ newSessionId, sessionV2Ongoing }) => {
    // A new session counts as the current one only while it is also the recording session.
    if (newSessionId !== sessionV2Ongoing.recording_session_id) return ''
    // The list was loaded before this session was created, so that a search would miss it
    const isShown = !isSearching || isFoundBy(history.searchQuery, sessionOf(newSessionId)?.patient_details)
    return isShown ? newSessionId : ''
  })
  // A row that appears by itself must not move the others from under the pointer
  const currentId = useAtRest(foundId !== '') ? foundId : ''
  const rows = useMemo(() => toRows(sessions, currentId), [sessions, currentId])
  // False once the whole history is loaded, as the search has then missed nothing.
  const searchedText =
    history.hasMore && 'Only your latest sessions were searched. To find an older one, choose its date range.'
  const openSession = useCallback((txnId: string) => openPage(sessionRoute(txnId)), [openPage])

  const askToDelete = useCallback((asked: SessionToDelete) => {
    setToDelete(asked)
    const { txn_id, processing_status } = asked.session
    // Fetches the details while the dialog is already open, and its text gains the remark on notes
    // when they arrive. If the request fails, the dialog just goes without it.
    if (processing_status !== 'success' && !sessionOf(txn_id)) loadSessionDetails(txn_id).catch(() => {})
  }, [])
  const confirmDelete = async (session: PastSessionItem) => {
    setIsDeleting(true)
    const isDeleted = await deleteSession(session, history)
    setIsDeleting(false)
    if (isDeleted && latestOpenId.current === session.txn_id) openPage('/new-session')
  }

  // The order of the messages matters: an error comes before all else, then rows or a further page
  // rule out the empty states, and loading comes before any claim that nothing was found.
  return (
    <>
      <ScrollList
        area={area}
        onArea={setArea}
        isLoadingMore={history.loadingMore}
        searchText={history.searchQuery}
        onReachEnd={hasNextPage ? history.goToNextPage : undefined}
      >
        <VirtualRows
          area={area}
          rows={rows}
          selectedId={openSessionId ?? currentId}
          isOldestFirst={props.isOldestFirst}
          onOpen={openSession}
          onDelete={askToDelete}
        />
        {error ? (
          <ListError text={error} onRetry={history.retry} />
        ) : sessions.length > 0 || hasNextPage || (isSearching && currentId) ? (
          searchedText && isSearching && !hasNextPage && !loading && <ListMessage>{searchedText}</ListMessage>
        ) : loading ? (
          <ListLoading text="Loading sessions..." />
        ) : isSearching || isStatusFiltered ? (
          <ListMessage title="No sessions found">{searchedText}</ListMessage>
        ) : history.isDateFiltered ? (
          <ListMessage title="No sessions in this date range" />
        ) : (
          !currentId && (
            <ListMessage title="No past sessions">
              Your completed sessions will appear here once you've finished your first recording.
            </ListMessage>
          )
        )}
      </ScrollList>
      <ConfirmDialog
        open={toDelete !== null}
        onOpenChange={() => setToDelete(null)}
        variant="destructive"
        title="Delete Session"
        subject={
          toDelete ? [toDelete.title, writtenNotes, favouriteLoss].filter(Boolean).join('. ') : undefined
        }
        description="Are you sure you want to delete this session? This action cannot be undone."
        // Only while the dialog fades out: when reopened, it is for another session.
        confirmText={isDeleting && !toDelete ? 'Deleting...' : 'Delete'}
        onConfirm={() => void (toDelete && confirmDelete(toDelete.session))}
      />
    </>
  )
}

interface VirtualRowsProps {
  /**
   * Null until the scrolling element has mounted.
   */
  area: HTMLElement | null
  rows: Row[]
  selectedId: string
  isOldestFirst: boolean
  onOpen: (txnId: string) => void
  onDelete: (asked: SessionToDelete) => void
}

/**
 * Places each rendered row absolutely in a list as high as all rows together, so that the
 * scrollbar fits the whole list.
 */
function VirtualRows({ area, rows, selectedId, isOldestFirst, onOpen, onDelete }: VirtualRowsProps) {
  // Gives -1 when the selected session is not listed, which the range below filters out.
  const selectedIndex = useMemo(
    () => rows.findIndex((row) => typeof row !== 'string' && row.txn_id === selectedId),
    [rows, selectedId],
  )
  // oxlint-disable-next-line react/incompatible-library -- a caution for the React Compiler, which is not used
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => area,
    estimateSize: (index) => heightOf(rows[index]!),
    getItemKey: useCallback(
      (index: number) => {
        // Keys follow the content and not the index, so a row stays the same element when sessions
        // come in above it. Headings are unique because toRows groups by them.
        const row = rows[index]!
        return typeof row === 'string' ? row : row.txn_id
      },
      [rows],
    ),
    overscan: 4,
    // Older sessions that come in above must not move the others from under the pointer
    anchorTo: isOldestFirst ? 'end' : 'start',
    // The selected row stays in the document, where "Jump to selected" finds it.
    rangeExtractor: useCallback(
      (range: Parameters<typeof defaultRangeExtractor>[0]) =>
        [...new Set([...defaultRangeExtractor(range), selectedIndex])]
          .filter((index) => index >= 0)
          .sort((a, b) => a - b),
      [selectedIndex],
    ),
  })
  return (
    <ul aria-label="Sessions" className="relative" style={{ height: virtualizer.getTotalSize() }}>
      {virtualizer.getVirtualItems().map(({ key, index, start, size }) => {
        const row = rows[index]!
        const isSelected = index === selectedIndex
        return (
          <li key={key} className="absolute inset-x-0 pb-0.5" style={{ top: start, height: size }}>
            {typeof row === 'string' ? (
              <DayHeading text={row} />
            ) : 'isCurrent' in row ? (
              <CurrentSessionRow sessionId={row.txn_id} isSelected={isSelected} />
            ) : (
              <PastSessionRow
                session={row}
                isSelected={isSelected}
                mayLoadPatient={!virtualizer.isScrolling}
                onClick={onOpen}
                onDeleteClick={onDelete}
              />
            )}
          </li>
        )
      })}
    </ul>
  )
}

function DayHeading({ text }: { text: string }) {
  // "Today" becomes "Yesterday" at midnight.
  useToday()
  return (
    <p className="flex h-full items-end justify-between px-2 pb-0.5 text-xs text-ink-faint">
      <span className="font-medium">{text}</span>
      <span>{dayLabel(text)}</span>
    </p>
  )
}
