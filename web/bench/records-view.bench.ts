/*
 * Follows one records view from an empty cache through loading, typing in the search and ticking a
 * vital. Requests are answered in the page, and the scene supplies the view and its count of local
 * reads. The steps build on one another: the search starts once loading has gone quiet, and the
 * vitals appear only after the first record is marked smart.
 */
import '@/core/ui/theme/theme.css'
import { sleep } from '@common/sleep.ts'
import type { Bench, BenchRow } from './bench'
import { watchRenders } from './count-renders'
import { answerRecordRequests, manyRecords } from './records-service'
import { atMost, exactly, onlyVisible, under } from './targets'
import {
  afterPaint,
  describeLongestTask,
  longestTaskDuring,
  ms,
  timeRow,
  timeToNextPaint,
  timeTyping,
  timesRow,
  until,
} from './timing'

const RECORDS = 2000
const VITALS = 5000
/** Longer than the view's longest wait before a re-read. */
const QUIET_MS = 5500

export default {
  title: `Records view: ${RECORDS} records with thumbnails, from an empty cache`,
  async run(): Promise<BenchRow[]> {
    const rendersDuring = watchRenders()
    // A static import would evaluate the scene and the react-dom it imports before watchRenders is
    // called.
    const { showRecordsView } = await import('./records-view-scene')
    const answer = await manyRecords(RECORDS)
    const verified = Array.from({ length: VITALS }, (_, index) => ({ name: `Test ${index}`, value: '1' }))
    let thumbnails = 0
    // Resolves when the 2000th thumbnail is asked for, before its answer arrives. A path with
    // '/docs/' is a single report; the list ends in '/docs' and goes to manyRecords.
    const lastThumbnail = new Promise<void>((resolve) =>
      answerRecordRequests((url) => {
        if (url.pathname.startsWith('/thumbnail/') && ++thumbnails === RECORDS) resolve()
        return url.pathname.includes('/docs/') ? { smart_report: { verified } } : answer(url)
      }),
    )

    let view!: ReturnType<typeof showRecordsView>
    let firstRows = NaN
    let loaded = NaN
    const longestTask = await longestTaskDuring(async () => {
      const start = performance.now()
      view = showRecordsView()
      await until(() => document.querySelector('[data-record-list] button'))
      firstRows = performance.now() - start
      await lastThumbnail
      loaded = performance.now() - start
      // Still inside the measured span, so late re-reads count towards both the longest task and
      // the number read next.
      await sleep(QUIET_MS)
    })
    const rereads = view.rereads()

    const search = document.querySelector<HTMLInputElement>('nav input')!
    search.focus()
    const keys = await timeTyping('record 19', timeToNextPaint)

    view.markFirstSmart()
    await until(() => document.querySelector('[role=row] [role=checkbox]'))
    // Lets the drawing of the vitals finish, so the tick is timed alone.
    await afterPaint()
    const drawn = document.querySelectorAll('[role=rowgroup] [role=row]').length
    let tick = 0
    const rendered = await rendersDuring(async () => {
      tick = await timeToNextPaint(() =>
        document.querySelector<HTMLElement>('[role=row] [role=checkbox]')!.click(),
      )
    })
    // Renders outside a row vanish in the flattening, and several in one row count once: rows 4, 4
    // and none give 1.
    const redrawn = new Set(rendered.flatMap(({ row }) => row ?? [])).size

    return [
      timeRow('first rows', firstRows),
      timeRow('all thumbnails', loaded),
      { what: 'local re-reads', measured: String(rereads), target: atMost(20, '', rereads) },
      {
        what: 'longest task',
        measured: describeLongestTask(longestTask),
        target: under(100, 'ms', longestTask),
      },
      timesRow('a key in the search', keys, 50),
      { what: `rows drawn of ${VITALS} vitals`, measured: String(drawn), target: onlyVisible(drawn) },
      { what: 'a tick', measured: `${ms(tick)}, ${redrawn} row redrawn`, target: exactly(1, 'row', redrawn) },
    ]
  },
} satisfies Bench
