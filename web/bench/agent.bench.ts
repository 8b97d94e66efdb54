/*
 * Times two pieces of work on one message of about 1 MB: cutting it out of a stream of small
 * reads, and hashing it.
 */
import { fnv1a64Hex } from '@common/canonical-json.ts'
import { JsonObjectSplitter } from '@/features/agent/transport/json-object-splitter'
import type { Bench } from './bench'
import { median, numbers, timeOf, timeRow } from './timing'

const READ_SIZE = 1400

const medianMs = (work: () => void) => median(numbers(7).map(() => timeOf(work)))

export default {
  title: 'Agent client',
  async run() {
    // 35 characters 28,000 times make 980,000, and the escaped quotes bring it past a million. The
    // braces and quotes inside the string check that the splitter does not take them for
    // structure.
    const text = 'Dry cough {since "5 days"}, fever. '.repeat(28_000)
    const envelope = JSON.stringify({ ev: 'stream', ct: 'text', data: { text } })
    const reads = envelope.match(new RegExp(`.{1,${READ_SIZE}}`, 'g'))!
    const split = () => {
      const splitter = new JsonObjectSplitter()
      const objects = reads.flatMap((read) => splitter.extractJsonObjects(read))
      if (objects[0] !== envelope) throw new Error('The envelope did not come out whole')
    }
    return [
      timeRow('Splitting a 1 MB envelope from 1.4 kB reads', medianMs(split), 50),
      timeRow(
        'Hashing 1 MB',
        medianMs(() => fnv1a64Hex(envelope)),
      ),
    ]
  },
} satisfies Bench
