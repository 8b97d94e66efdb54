import { PendingReplies } from '../../common/pending-replies.ts'
import type { ResponseContent } from './messages.ts'

/** The requests that wait for their answer; the first thing that happens to one settles it. */
export class PendingRequests {
  private readonly replies = new PendingReplies<unknown>()

  /** Waits for the answer to a request; a time limit of 0 or less means none. */
  wait(id: string, name: string, timeoutMs: number): Promise<unknown> {
    return this.replies.wait(id, {
      limitMs: timeoutMs,
      timeoutError: () =>
        withCode(new Error(`NativeBridge request timed out: ${name} (id=${id})`), 'BRIDGE_TIMEOUT'),
    })
  }

  answer({ replyTo, ok, payload, error }: ResponseContent): void {
    if (ok) this.replies.resolve(replyTo, payload)
    else if (error)
      this.fail(
        replyTo,
        withCode(new Error(`NativeBridge error [${error.code}]: ${error.message}`), error.code),
      )
    else this.fail(replyTo, new Error('NativeBridge response error'))
  }

  fail(id: string, error: Error): void {
    this.replies.reject(id, error)
  }

  failAll(reason: string): void {
    this.replies.rejectAll((id) => new Error(`${reason} (id=${id})`))
  }
}

const withCode = (error: Error, code: string) => Object.assign(error, { code })
