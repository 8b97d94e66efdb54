/*
 * Renders the sidebar rows by month, a page at a time, and offers a jump back to the active row
 * once it is scrolled away. A Sentinel below the last row raises the limit as it nears view, until
 * all rows are shown. A new query resets both the limit and the scroll position. The active row is
 * found in the DOM through aria-current, which the rows set themselves.
 */
import { ArrowDown, ArrowUp } from 'lucide-react'
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { Button, cn } from '@/core/ui'
import { Typography, useSmartRecordsActions } from '../../kit'
import { groupRowsByMonth, type SidebarRow } from './rows'
import { CaseRow, RecordRow } from './sidebar-row'

export interface SidebarSelection {
  selectedCaseId: string | null
  openRecordId: string | null
  onSelectCase: (caseId: string | null) => void
}

interface SidebarListProps extends SidebarSelection {
  rows: SidebarRow[]
  search: string
  /** Identifies the search and the filter. When it changes, the list scrolls back to the top. */
  query: string
}

const PAGE_SIZE = 30

export function SidebarList({
  rows,
  search,
  query,
  selectedCaseId,
  openRecordId,
  onSelectCase,
}: SidebarListProps) {
  const { selectRecord } = useSmartRecordsActions()
  const list = useRef<HTMLDivElement>(null)
  // The limit is stored with the query it was grown for, so a limit from an earlier search can be
  // recognised.
  const [grown, setGrown] = useState({ query, limit: PAGE_SIZE })
  // Setting state during render makes React render again at once, before the children. After
  // growing to 90 rows, a new query thus goes straight to 30. The check is needed to prevent an
  // endless loop.
  if (grown.query !== query) setGrown({ query, limit: PAGE_SIZE })
  const { limit } = grown
  const months = useMemo(() => groupRowsByMonth(rows.slice(0, limit)), [rows, limit])
  const hint = useJumpHint(list)

  // A layout effect runs before the browser paints, so the new rows are never seen at the old
  // scroll position.
  useLayoutEffect(() => {
    if (list.current?.scrollTop) list.current.scrollTop = 0
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the query is the trigger
  }, [query])

  const openRecord = useCallback(
    (id: string, isSmart: boolean) => {
      // Clears the selected care context first, so that it and the opened record are not both
      // marked active.
      onSelectCase(null)
      selectRecord(id, isSmart)
    },
    [onSelectCase, selectRecord],
  )
  // Must keep its identity: Sentinel's effect depends on it and would otherwise set up its
  // observer again on every render.
  const grow = useCallback(() => setGrown((now) => ({ ...now, limit: now.limit + PAGE_SIZE })), [])

  const renderRow = (row: SidebarRow) => {
    // Compared with the first of all rows, not of the month, so one row at most gets the "Latest"
    // badge.
    const state = { isLatest: row === rows[0], highlight: search }
    return row.kind === 'case' ? (
      <CaseRow
        key={row.id}
        {...row}
        {...state}
        isActive={row.id === selectedCaseId}
        onSelect={onSelectCase}
      />
    ) : (
      <RecordRow key={row.id} {...row} {...state} isActive={row.id === openRecordId} onSelect={openRecord} />
    )
  }

  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <div ref={list} data-record-list className="min-h-0 flex-1 overflow-y-auto px-2">
        {months.map(({ key, label, rows }) => (
          <section key={key} className="pb-2">
            <Typography variant="eyebrow" as="h3" className="px-2 py-1">
              {label}
            </Typography>
            {rows.map(renderRow)}
          </section>
        ))}
        {rows.length > limit ? (
          // A new one for each limit: an observer does not fire again while its target stays in view.
          <Sentinel key={limit} list={list} onVisible={grow} />
        ) : (
          <Typography variant="hint" as="p" className="pt-1 pb-4 text-center">
            You have reached the oldest record
          </Typography>
        )}
      </div>
      {hint && (
        <Button
          variant="outline"
          size="sm"
          className={cn(
            'absolute self-center rounded-full shadow-overlay',
            hint === 'up' ? 'top-2' : 'bottom-2',
          )}
          onClick={() => activeRowIn(list.current)?.scrollIntoView({ behavior: 'smooth', block: 'center' })}
        >
          {hint === 'up' ? <ArrowUp /> : <ArrowDown />}
          Jump to selected
        </Button>
      )}
    </div>
  )
}

type ListRef = RefObject<HTMLElement | null>

function Sentinel({ list, onVisible }: { list: ListRef; onVisible: () => void }) {
  const sentinel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // Several entries can arrive together, and the last one has the current state. The margin
    // starts the next page 100px before the end is reached.
    const observer = new IntersectionObserver((entries) => entries.at(-1)?.isIntersecting && onVisible(), {
      root: list.current,
      rootMargin: '100px',
    })
    observer.observe(sentinel.current!)
    return () => observer.disconnect()
  }, [list, onVisible])
  return <div ref={sentinel} className="h-px" />
}

const activeRowIn = (list: HTMLElement | null) => list?.querySelector('[aria-current="true"]')

/**
 * Reports a direction only when the row is fully outside the list. With the list from 100 to 500,
 * a row ending at 90 gives "up", one starting at 510 gives "down", and one from 480 to 520 gives
 * null.
 */
function directionOfActiveRow(list: HTMLElement): 'up' | 'down' | null {
  const row = activeRowIn(list)?.getBoundingClientRect()
  // No hint when the row is not rendered, for example because it lies beyond the limit, or has no
  // height because it is hidden.
  if (!row?.height) return null
  const { top, bottom } = list.getBoundingClientRect()
  if (row.bottom <= top) return 'up'
  return row.top >= bottom ? 'down' : null
}

/** Where the active row is, while it is scrolled out of view. */
function useJumpHint(list: ListRef) {
  const [direction, setDirection] = useState<'up' | 'down' | null>(null)
  // After every render, since any of them may move the row.
  useEffect(() => {
    const element = list.current!
    // Setting the same direction again changes nothing, so this effect does not loop although it
    // runs after each render.
    const update = () => setDirection(directionOfActiveRow(element))
    // It also reports once at the start.
    const resizes = new ResizeObserver(update)
    resizes.observe(element)
    element.addEventListener('scroll', update, { passive: true })
    // Runs before the next effect as well as on unmount, so listeners do not pile up.
    return () => {
      resizes.disconnect()
      element.removeEventListener('scroll', update)
    }
  })
  return direction
}
