import { PendingReplies } from '../../common/pending-replies.ts'
import type { ResponseContent } from './messages.ts'

/** Requests awaiting a response. The first of response, time-out or failure settles each. */
export class PendingRequests {
  private readonly pendingById = new PendingReplies<unknown>()

  /** Waits for the response to a request. A timeout of 0 or less disables the limit. */
  wait(id: string, name: string, timeoutMs: number): Promise<unknown> {
    return this.pendingById.wait(id, {
      limitMs: timeoutMs,
      timeoutError: () =>
        withCode(new Error(`NativeBridge request timed out: ${name} (id=${id})`), 'BRIDGE_TIMEOUT'),
    })
  }

  settleResponse({ replyTo, ok, payload, error }: ResponseContent): void {
    if (ok) this.pendingById.resolve(replyTo, payload)
    else if (error)
      this.fail(
        replyTo,
        withCode(new Error(`NativeBridge error [${error.code}]: ${error.message}`), error.code),
      )
    else this.fail(replyTo, new Error('NativeBridge response error'))
  }

  fail(id: string, error: Error): void {
    this.pendingById.reject(id, error)
  }

  failAll(reason: string): void {
    this.pendingById.rejectAll((id) => new Error(`${reason} (id=${id})`))
  }
}

const withCode = (error: Error, code: string) => Object.assign(error, { code })
