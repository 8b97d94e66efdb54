import { sleep } from '../../common/sleep.ts'

/** Polls until the check returns a truthy value, and returns it. On timeout the error says what was awaited. */
export async function until<T>(
  what: string,
  check: () => T | Promise<T>,
  ms = 45_000,
): Promise<Exclude<T, false | null | undefined>> {
  const end = Date.now() + ms
  let last: unknown
  while (Date.now() < end) {
    try {
      const value = await check()
      if (value) return value as Exclude<T, false | null | undefined>
      last = value
    } catch (error) {
      last = error
    }
    await sleep(50)
  }
  throw new Error(`Waited ${ms} ms for ${what}; last seen: ${String(last)}`)
}
