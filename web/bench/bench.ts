import type { Target } from './targets'

/**
 * A benchmark is a file NAME.bench.ts here that exports one of these as its default. `npm run bench` runs each in a
 * fresh page of the built code, in Chromium, and prints its rows; `npm run bench NAME` runs that one alone.
 */
export interface Bench {
  title: string
  run: (tools: BenchTools) => Promise<BenchRow[]>
}

export interface BenchRow {
  what: string
  measured: string
  /** A miss fails the run. A row without a target is a baseline, or is there for information. */
  target?: Target
}

export interface BenchTools {
  /** Megabytes that the page holds after a garbage collection, with its buffers but without WebAssembly's. */
  heldMegabytes: () => Promise<number>
  /** A spoken consultation: a wav file of about 45 s. */
  speechUrl: string
}
