/**
 * Sends a request. On a 401, refreshes the token and retries once.
 *
 *     const response = await repeatAfterRefresh({ send: () => fetch(url, withToken()), refresh, statusOf: (r) => r.status })
 *
 * When `refresh` returns false, the first response is returned. Errors from `send` and `refresh` propagate.
 */
export async function repeatAfterRefresh<T>(options: {
  send: (isRepeat: boolean) => Promise<T>
  statusOf: (result: T) => number | undefined
  refresh: () => Promise<boolean>
}): Promise<T> {
  const first = await options.send(false)
  if (options.statusOf(first) !== 401 || !(await options.refresh())) return first
  return options.send(true)
}
