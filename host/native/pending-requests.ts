import type { ResponseContent } from './messages.ts'

interface PendingRequest {
  resolve(payload: unknown): void
  reject(error: Error): void
  timer: NodeJS.Timeout | null
}

/** The requests that wait for their answer; the first thing that happens to one settles it. */
export class PendingRequests {
  private readonly pendingById = new Map<string, PendingRequest>()

  /** Waits for the answer to a request; a time limit of 0 or less means none. */
  wait(id: string, name: string, timeoutMs: number): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const timeout = () =>
        this.fail(
          id,
          withCode(new Error(`NativeBridge request timed out: ${name} (id=${id})`), 'BRIDGE_TIMEOUT'),
        )
      const timer = timeoutMs > 0 ? setTimeout(timeout, timeoutMs) : null
      this.pendingById.set(id, { resolve, reject, timer })
    })
  }

  answer({ replyTo, ok, payload, error }: ResponseContent): void {
    if (ok) this.take(replyTo)?.resolve(payload)
    else if (error)
      this.fail(
        replyTo,
        withCode(new Error(`NativeBridge error [${error.code}]: ${error.message}`), error.code),
      )
    else this.fail(replyTo, new Error('NativeBridge response error'))
  }

  fail(id: string, error: Error): void {
    this.take(id)?.reject(error)
  }

  failAll(reason: string): void {
    for (const id of Array.from(this.pendingById.keys())) this.fail(id, new Error(`${reason} (id=${id})`))
  }

  private take(id: string): PendingRequest | undefined {
    const pending = this.pendingById.get(id)
    this.pendingById.delete(id)
    if (pending?.timer) clearTimeout(pending.timer)
    return pending
  }
}

const withCode = (error: Error, code: string) => Object.assign(error, { code })
