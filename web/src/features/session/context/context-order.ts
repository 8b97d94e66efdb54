import { SerialQueue } from '@common/serial-queue.ts'

const queues = new Map<string, SerialQueue>()

/**
 * Runs work on a session's context document after all earlier work on it. A read-modify-write must happen
 * within one call.
 */
export function inContextOrder<T>(sessionId: string, work: () => Promise<T>): Promise<T> {
  const queue = queues.get(sessionId) ?? new SerialQueue()
  queues.set(sessionId, queue)
  return queue.run(work)
}
