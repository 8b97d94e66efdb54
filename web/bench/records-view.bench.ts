import '@/core/ui/theme/theme.css'
import { sleep } from '@common/sleep.ts'
import type { Bench, BenchRow } from './bench'
import { watchRenders } from './count-renders'
import { answerRecordRequests, manyRecords } from './records-service'
import { until } from './until'

const RECORDS = 2000
const VITALS = 5000
/** Longer than the view's longest wait before a re-read. */
const QUIET_MS = 5500

const afterPaint = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
const ms = (time: number) => `${Math.round(time)} ms`

async function timeToPaint(act: () => void): Promise<number> {
  await afterPaint()
  const start = performance.now()
  act()
  await afterPaint()
  return performance.now() - start
}

export default {
  title: `Records view: ${RECORDS} records with thumbnails, from an empty cache`,
  async run(): Promise<BenchRow[]> {
    const rendersDuring = watchRenders()
    const { showRecordsView } = await import('./records-view-scene')
    const answer = await manyRecords(RECORDS)
    const verified = Array.from({ length: VITALS }, (_, index) => ({ name: `Test ${index}`, value: '1' }))
    let thumbnails = 0
    const lastThumbnail = new Promise<void>((resolve) =>
      answerRecordRequests((url) => {
        if (url.pathname.startsWith('/thumbnail/') && ++thumbnails === RECORDS) resolve()
        return url.pathname.includes('/docs/') ? { smart_report: { verified } } : answer(url)
      }),
    )

    let longest = 0
    new PerformanceObserver((tasks) => {
      longest = Math.max(longest, ...tasks.getEntries().map((task) => task.duration))
    }).observe({ type: 'longtask' })
    const start = performance.now()
    const view = showRecordsView()
    await until(() => document.querySelector('[data-record-list] button'))
    const firstRows = performance.now() - start
    await lastThumbnail
    const loaded = performance.now() - start
    await sleep(QUIET_MS)
    const [rereads, longestTask] = [view.rereads(), longest]

    const search = document.querySelector<HTMLInputElement>('nav input')!
    search.focus()
    const keys: number[] = []
    for (const key of 'record 19')
      keys.push(await timeToPaint(() => document.execCommand('insertText', false, key)))
    keys.sort((a, b) => a - b)

    view.markFirstSmart()
    await until(() => document.querySelector('[role=row] [role=checkbox]'))
    await afterPaint()
    const drawn = document.querySelectorAll('[role=rowgroup] [role=row]').length
    let tick = 0
    const rendered = await rendersDuring(async () => {
      tick = await timeToPaint(() =>
        document.querySelector<HTMLElement>('[role=row] [role=checkbox]')!.click(),
      )
    })
    const redrawn = new Set(rendered.flatMap(({ row }) => row ?? [])).size

    return [
      { what: 'first rows', measured: ms(firstRows) },
      { what: 'all thumbnails', measured: ms(loaded) },
      { what: 'local re-reads', measured: String(rereads), target: 'at most 20' },
      {
        what: 'longest task',
        measured: longestTask ? ms(longestTask) : 'under 50 ms',
        target: 'under 100 ms',
      },
      {
        what: 'a key in the search',
        measured: `${ms(keys[4]!)} median, ${ms(keys.at(-1)!)} worst`,
        target: 'under 50 ms',
      },
      { what: `rows drawn of ${VITALS} vitals`, measured: String(drawn), target: 'only the visible ones' },
      { what: 'a tick', measured: `${ms(tick)}, ${redrawn} row redrawn`, target: 'one row' },
    ]
  },
} satisfies Bench
