export type Callback = (...args: never[]) => unknown

/** The client's own callbacks. They may return a value, and are awaited in sequence. */
export class ScribeCallbackRegistry {
  private readonly handlers = new Map<string, Set<Callback>>()

  register(name: string, handler: Callback): void {
    const known = this.handlers.get(name) ?? new Set()
    this.handlers.set(name, known.add(handler))
  }

  remove(name: string, handler: Callback): void {
    this.handlers.get(name)?.delete(handler)
  }

  removeAll(): void {
    this.handlers.clear()
  }

  hasHandlers(name: string): boolean {
    return Boolean(this.handlers.get(name)?.size)
  }

  /** Runs every handler, and returns the first value that any of them returned. */
  async dispatch(name: string, ...args: unknown[]): Promise<unknown> {
    let response: unknown
    for (const handler of Array.from(this.handlers.get(name) ?? [])) {
      try {
        const result = await (handler as (...args: unknown[]) => unknown)(...args)
        if (response === undefined) response = result
      } catch (error) {
        console.error(`[NalvoScribe] Callback error in '${name}':`, error)
      }
    }
    return response
  }
}
