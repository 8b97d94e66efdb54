/**
 * Sends a request. If it is answered with 401, refreshes the token once and sends it once more.
 *
 *     const response = await repeatAfterRefresh({ send: () => fetch(url, withToken()), refresh, statusOf: (r) => r.status })
 *
 * When `refresh` gives false, the first answer is returned. What `send` or `refresh` throws is passed on.
 */
export async function repeatAfterRefresh<T>(options: {
  send: (isRepeat: boolean) => Promise<T>
  statusOf: (answer: T) => number | undefined
  refresh: () => Promise<boolean>
}): Promise<T> {
  const first = await options.send(false)
  if (options.statusOf(first) !== 401 || !(await options.refresh())) return first
  return options.send(true)
}
