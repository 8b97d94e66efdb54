/*
 * Checks at once, then every 10 ms, and throws after some 20 seconds of counted sleep.
 */
import { sleep } from '@common/sleep.ts'

export async function until(check: () => unknown): Promise<void> {
  for (let waited = 0; !check(); waited += 10) {
    if (waited > 20_000) throw new Error(`Never came true: ${String(check)}`)
    await sleep(10)
  }
}
