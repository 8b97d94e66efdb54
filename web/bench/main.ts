/*
 * Puts on window the names of the benchmarks and a function that runs one of them, loading its
 * module only then.
 */
import type { Bench, BenchTools } from './bench'

const files = import.meta.glob<Bench>('./*.bench.ts', { import: 'default' })
/**
 * './agent.bench.ts' gives 'agent'.
 */
const nameOf = (file: string) => file.slice(2, -'.bench.ts'.length)

/** What dev/bench.mjs calls; it offers heldMegabytes in return. */
Object.assign(window, {
  benchNames: Object.keys(files).map(nameOf),
  async runBench(name: string) {
    const { heldMegabytes } = window as unknown as BenchTools
    const { title, run } = await files[`./${name}.bench.ts`]!()
    return { title, rows: await run({ heldMegabytes, speechUrl: '/speech.wav' }) }
  },
})
