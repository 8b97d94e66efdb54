/** A row's target and its verdict: `target: under(16, 'ms', time)`. A value that is NaN misses every target. */
export interface Target {
  text: string
  isMet: boolean
}

const limit =
  (words: string, holds: (value: number, bound: number) => boolean) =>
  (bound: number, unit: string, value: number): Target => ({
    text: `${words} ${bound} ${unit}`.trim(),
    isMet: holds(value, bound),
  })

export const under = limit('under', (value, bound) => value < bound)
export const atMost = limit('at most', (value, bound) => value <= bound)
export const atLeast = limit('at least', (value, bound) => value >= bound)
export const exactly = limit('exactly', (value, bound) => value === bound)

/** What a list 660 px high shows, with a few rows beyond its edges. */
export const onlyVisible = (rows: number) => atMost(30, 'rows, those in view', rows)
