import { sleep } from '@common/sleep.ts'
import type { BenchRow } from './bench'
import { under } from './targets'

export const numbers = (count: number, from = 0) => Array.from({ length: count }, (_, index) => from + index)

/** NaN if nothing was measured. */
export const percentile = (times: number[], share: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * share)] ?? NaN
export const median = (times: number[]) => percentile(times, 0.5)

export const ms = (time: number) => `${time.toFixed(time < 100 ? 1 : 0)} ms`

/** A row for one time. Without a limit it is a baseline. */
export function timeRow(what: string, time: number, limitMs?: number): BenchRow {
  return { what, measured: ms(time), target: limitMs === undefined ? undefined : under(limitMs, 'ms', time) }
}

/** A row for repeated times. The limit applies to their 95th percentile. */
export function timesRow(what: string, times: number[], limitMs?: number): BenchRow {
  const slow = percentile(times, 0.95)
  return {
    what,
    measured: `median ${ms(median(times))}, 95th percentile ${ms(slow)}`,
    target: limitMs === undefined ? undefined : under(limitMs, 'ms at the 95th percentile', slow),
  }
}

export const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

/** Resolves in the task after the next frame was painted. */
export const afterPaint = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))

export async function until(check: () => unknown): Promise<void> {
  for (let waited = 0; !check(); waited += 10) {
    if (waited > 20_000) throw new Error(`Never came true: ${String(check)}`)
    await sleep(10)
  }
}

export function timeOf(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

/** Script, style and layout. React's part counts only if `work` flushes it. */
export const timeWithLayout = (work: () => unknown) =>
  timeOf(() => {
    work()
    document.body.getBoundingClientRect()
  })

/** Until the work's result is painted. The work comes at the start of a frame, so no time is spent waiting. */
export async function timeToPaint(work: () => unknown): Promise<number> {
  await nextFrame()
  const start = performance.now()
  work()
  await sleep(0)
  return performance.now() - start
}

/** Like `timeToPaint`, but the work comes just after a frame, so the wait for the next one counts too. */
export async function timeToNextPaint(work: () => unknown): Promise<number> {
  await afterPaint()
  const start = performance.now()
  work()
  await afterPaint()
  return performance.now() - start
}

/** Types into the focused element, and gives each letter's time. */
export async function timeTyping(text: string, timer = timeToPaint): Promise<number[]> {
  const times: number[] = []
  for (const letter of text) times.push(await timer(() => document.execCommand('insertText', false, letter)))
  return times
}

/** The longest task while `work` runs, or 0: browsers report only tasks over 50 ms. */
export async function longestTaskDuring(work: () => Promise<unknown>): Promise<number> {
  const tasks: PerformanceEntry[] = []
  const observer = new PerformanceObserver((list) => tasks.push(...list.getEntries()))
  observer.observe({ type: 'longtask' })
  await work()
  await sleep(50)
  observer.disconnect()
  return Math.max(0, ...tasks.map(({ duration }) => duration))
}

export const describeLongestTask = (longest: number) => (longest ? ms(longest) : 'under 50 ms')
