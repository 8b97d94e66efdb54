export class TimeLimitError extends Error {
  override name = 'TimeLimitError'
}

/**
 * Gives work a time limit and passes an outside abort on to it:
 *
 *     await withTimeLimit(15_000, (signal) => fetch(url, { signal }), { signal: outer })
 *
 * The call ends at the limit with a TimeLimitError, or at the outside abort with its reason, even when the
 * work does not listen to its signal.
 */
export async function withTimeLimit<T>(
  ms: number,
  work: (signal: AbortSignal) => Promise<T>,
  options: { signal?: AbortSignal | undefined; message?: string } = {},
): Promise<T> {
  const own = new AbortController()
  const outer = options.signal
  const passOn = () => own.abort(outer?.reason)
  if (outer?.aborted) passOn()
  else outer?.addEventListener('abort', passOn, { once: true })
  const timer = setTimeout(
    () => own.abort(new TimeLimitError(options.message ?? `No answer within ${ms} ms`)),
    ms,
  )
  const stopped = new Promise<never>((_, reject) => {
    const stop = () => reject(own.signal.reason as Error)
    if (own.signal.aborted) stop()
    else own.signal.addEventListener('abort', stop, { once: true })
  })
  try {
    return await Promise.race([stopped, work(own.signal)])
  } finally {
    clearTimeout(timer)
    outer?.removeEventListener('abort', passOn)
  }
}
