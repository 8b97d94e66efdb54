import { fnv1a64Hex } from '@common/canonical-json.ts'
import { JsonObjectSplitter } from '@/features/agent/transport/json-object-splitter'
import type { Bench } from './bench'

const READ_SIZE = 1400

function medianMs(work: () => void): string {
  const times = Array.from({ length: 7 }, () => {
    const start = performance.now()
    work()
    return performance.now() - start
  })
  return `${times.sort((a, b) => a - b)[3]!.toFixed(1)} ms`
}

export default {
  title: 'Agent client',
  async run() {
    const text = 'Dry cough {since "5 days"}, fever. '.repeat(28_000)
    const envelope = JSON.stringify({ ev: 'stream', ct: 'text', data: { text } })
    const reads = envelope.match(new RegExp(`.{1,${READ_SIZE}}`, 'g'))!
    const split = () => {
      const splitter = new JsonObjectSplitter()
      const objects = reads.flatMap((read) => splitter.extractJsonObjects(read))
      if (objects[0] !== envelope) throw new Error('The envelope did not come out whole')
    }
    return [
      {
        what: 'Splitting a 1 MB envelope from 1.4 kB reads',
        measured: medianMs(split),
        target: 'under 50 ms',
      },
      { what: 'Hashing 1 MB', measured: medianMs(() => fnv1a64Hex(envelope)) },
    ]
  },
} satisfies Bench
