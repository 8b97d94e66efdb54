export class TimeLimitError extends Error {
  override name = 'TimeLimitError'
}

/**
 * Runs work with a time limit, and forwards an external abort to it:
 *
 *     await withTimeLimit(15_000, (signal) => fetch(url, { signal }), { signal: outer })
 *
 * Rejects with a TimeLimitError on timeout, or with the abort's reason, even if the work ignores its signal.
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
