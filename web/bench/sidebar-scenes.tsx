/*
 * Measures the session history and the appointment queue of the sidebar, with fetch answered in
 * the page. All scenes go through one React root, so showing a scene of the same shape updates it
 * and a different one replaces it. History runs first and reads the count of patient requests
 * before the queue is shown. The queue is measured alone, then inside the whole shell during a
 * live recording.
 */
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { MemoryRouter } from 'react-router'
import { sleep } from '@common/sleep.ts'
import { wireFeatures } from '@/app/wire-features'
import { PlatformProvider } from '@/core/platform/react'
import { QueryClientRoot } from '@/core/startup'
import { changeSession, useAppStore } from '@/core/store'
import { ThemeProvider } from '@/core/ui'
import '@/core/ui/theme/theme.css'
import { AppointmentList } from '@/features/queue/appointment-list'
import { AppShell } from '@/features/shell'
import { SessionsTab } from '@/features/shell/history/sessions-tab'
import { useSessionFilters } from '@/features/shell/history/use-session-filters'
import { useSessionHistory, type SessionHistory } from '@/features/shell/history/use-session-history'
import { QueueList } from '@/features/shell/queue/queue-list'
import type { BenchRow } from './bench'
import type { RendersDuring } from './count-renders'
import { atMost, exactly, under } from './targets'
import { median, ms, nextFrame, numbers, timeWithLayout, timesRow, until } from './timing'

const SESSIONS = 5000
const APPOINTMENTS = 500

const rowCount = () => document.querySelectorAll('li').length

/**
 * Counts single lookups only; a bulk request leaves it as it is.
 */
let patientRequests = 0

/** The services answer at once. */
function answer(url: URL): object {
  const patient = (oid: string) => ({ oid, fln: `Sample ${oid}`, dob: '1980-01-01', username: oid })
  if (url.pathname.endsWith('/bulk')) return url.searchParams.get('oid_list')!.split(',').map(patient)
  if (url.pathname.includes('/patient/')) return patient(String(++patientRequests))
  const offset = url.searchParams.get('offset')
  if (offset === null) return {}
  // Stops at the last session: offset 4995 gives 5 rows and 5000 gives none, which marks the end
  // of the history.
  const data = numbers(Math.min(10, SESSIONS - Number(offset)), Number(offset)).map((number) => ({
    txn_id: `s${number}`,
    created_at: 1_770_000_000 - number * 3600,
    processing_status: 'success',
    patient_details: { oid: `p${number}`, name: `Sample ${number}` },
  }))
  return { data }
}

const root = createRoot(document.body.appendChild(document.createElement('div')))
const show = (scene: ReactNode) =>
  flushSync(() =>
    root.render(
      <ThemeProvider>
        <PlatformProvider>
          <QueryClientRoot>
            <MemoryRouter initialEntries={['/new-session']}>{scene}</MemoryRouter>
          </QueryClientRoot>
        </PlatformProvider>
      </ThemeProvider>,
    ),
  )
const Column = ({ children }: { children: ReactNode }) => (
  <div className="flex h-dvh w-64 flex-col">{children}</div>
)

export async function measureSidebar(rendersDuring: RendersDuring): Promise<BenchRow[]> {
  // Set before the features are wired, so requests made by the wiring are answered too. Addresses
  // must be absolute, since no base is given.
  window.fetch = async (url) => Response.json(answer(new URL(url as string)))
  wireFeatures()
  useAppStore.setState({ workspaceID: 'bench' })
  return [...(await measureHistory()), ...(await measureQueue(rendersDuring))]
}

function History({ onRender }: { onRender: (history: SessionHistory) => void }) {
  const history = useSessionHistory()
  // Called during render, so the bench holds the newest history and can call its functions from
  // outside React.
  onRender(history)
  return <SessionsTab history={history} filters={useSessionFilters(history.sessions)} />
}

async function measureHistory(): Promise<BenchRow[]> {
  let history: SessionHistory
  let onChange = () => {}
  show(
    <Column>
      <History onRender={(latest) => ((history = latest), onChange())} />
    </Column>,
  )
  const count = () => history.sessions.length
  await until(() => count() >= 20)
  const slices: number[] = []
  while (count() < SESSIONS) {
    const [before, start] = [count(), performance.now()]
    await new Promise<void>((loaded) => {
      // Set before the page is asked for, so no render is missed. The new history is stored before
      // onChange runs, which lets count see it.
      onChange = () => count() > before && loaded()
      history.goToNextPage()
    })
    // Reading a size forces the layout, whose cost then falls into this slice and not into a later
    // frame.
    document.body.getBoundingClientRect()
    slices.push(performance.now() - start)
  }
  const area = document.querySelector('ul')!.parentElement!
  let mostRows = 0
  for (const step of numbers(50)) {
    // Jumps of 5000 pixels; the browser limits a position past the end to the last one.
    area.scrollTop = step * 5000
    await nextFrame()
    mostRows = Math.max(mostRows, rowCount())
  }
  // Gives lookups that follow the last scroll time to go out before the count is read.
  await sleep(500)
  // Some 498 slices follow the first 20 sessions. The first ten are skipped as warm-up. Medians of
  // 4 ms early and 5 ms late give 1.25, within the 1.5 allowed.
  const [early, late] = [median(slices.slice(10, 60)), median(slices.slice(-50))]
  return [
    { what: 'rows in the document', measured: `at most ${mostRows}`, target: under(60, 'rows', mostRows) },
    {
      what: 'loading a slice of 10',
      measured: `${ms(early)} early on, ${ms(late)} at the end`,
      target: atMost(1.5, 'times as long at the end', late / early),
    },
    {
      what: 'patients asked for, scrolling from top to end',
      measured: String(patientRequests),
      target: atMost(2 * mostRows, 'patients, the rows at the top and at the end', patientRequests),
    },
  ]
}

async function measureQueue(rendersDuring: RendersDuring): Promise<BenchRow[]> {
  const filter = {
    workspaceId: '',
    ownOid: 'd',
    doctors: ['d'],
    statuses: ['BK', 'CK'],
    sortOrders: [],
    dayStart: 0,
  }
  const list = new AppointmentList(filter)
  const ids = numbers(APPOINTMENTS).map(String)
  // Has the shape the list reads: an id and a function that gives the fields. The times lie a
  // minute apart, so no two appointments share one.
  const stored = (id: string, status: string) => ({
    id,
    data: () => ({ status, doctor_oid: 'd', patient_oid: `p${id}`, full_date: Number(id) * 60_000 }),
  })
  // A search shows every card at once, which is the worst case.
  const cards = () => (
    <Column>
      <QueueList
        appointments={list.read()}
        loading={false}
        error={null}
        isDoctorSelected
        searchQuery="sample"
        onRetry={() => {}}
      />
    </Column>
  )
  list.update(
    0,
    ids,
    ids.map((id) => stored(id, 'BK')),
  )
  show(cards())
  await until(() => rowCount() === APPOINTMENTS)
  // Passes all ids but only the changed appointment. Both statuses are in the filter, so the card
  // stays in the list and only its content changes.
  const checkIn = (id: string) => {
    list.update(0, ids, [stored(id, 'CK')])
    show(cards())
  }
  // Renders are told apart by their props: those with cardState count as cards, others are
  // ignored.
  const cardsRendered = (await rendersDuring(() => checkIn('0'))).filter(
    (props) => 'cardState' in props,
  ).length
  const times: number[] = []
  // Leaves out appointment 0, which is checked in already and would change nothing.
  for (const id of ids.slice(1, 31)) {
    await nextFrame()
    times.push(timeWithLayout(() => flushSync(() => checkIn(id))))
  }

  const { setSessionV2Content, setRecordingSessionId, setNewSessionId } = useAppStore.getState()
  // The live session belongs to appointment 0 and is set before the shell mounts, so the first
  // render already shows a recording.
  setSessionV2Content('live', { phase: 'recording', created_at: '1', additional_data: { a_id: '0' } })
  setRecordingSessionId('live')
  setNewSessionId('live')
  show(<AppShell>{cards()}</AppShell>)
  // More than 505 rows means that the shell has added rows of its own to the 500 cards.
  await until(() => rowCount() > APPOINTMENTS + 5)
  // Late renders from mounting would otherwise count among the level updates, where none is
  // expected.
  await sleep(3000)
  const byLevels = await rendersDuring(async () => {
    for (const step of numbers(32)) {
      changeSession('live', { audio_amplitudes: [step], session_duration: step / 16 })
      // One update a frame. Without the wait React could merge several, and 32 updates would show
      // as fewer renders.
      await nextFrame()
    }
  })
  const byDrag = await rendersDuring(async () => {
    // The events bubble, because React listens at its root and not at the slider.
    const mouse = (type: string, clientX: number) => new MouseEvent(type, { clientX, bubbles: true })
    document.querySelector('[role=slider]')!.dispatchEvent(mouse('mousedown', 256))
    for (const clientX of numbers(30, 260)) {
      // Moves go to the window, as a real pointer leaves the narrow handle while dragging.
      window.dispatchEvent(mouse('mousemove', clientX))
      await nextFrame()
    }
    // Inside the measured span, so renders caused by letting go count as well.
    window.dispatchEvent(mouse('mouseup', 290))
  })
  const cardsByDrag = byDrag.filter((props) => 'cardState' in props).length
  return [
    {
      what: 'cards rendered by one status change',
      measured: String(cardsRendered),
      target: exactly(1, '', cardsRendered),
    },
    timesRow('one status change', times, 16),
    {
      what: 'renders from 32 level updates',
      measured: String(byLevels.length),
      target: exactly(0, '', byLevels.length),
    },
    {
      what: 'cards rendered by a drag of 30 frames',
      measured: `${cardsByDrag} (${byDrag.length} renders in all)`,
      target: exactly(0, '', cardsByDrag),
    },
  ]
}
