import { serialByKey } from '@common/serial-queue.ts'

/**
 * Runs work on a session's context document after all earlier work on it. A read-modify-write must happen
 * within one call.
 */
export const inContextOrder = serialByKey()
