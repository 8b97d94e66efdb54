/** Each operation may be synchronous or asynchronous. */
export interface AssistantStorage {
  getItem: (key: string) => string | null | Promise<string | null>
  setItem: (key: string, text: string) => unknown
  removeItem: (key: string) => unknown
}

const WRITE_DELAY_MS = 200

function ignoringFailure(operation: () => unknown): void {
  try {
    Promise.resolve(operation()).catch(() => {})
  } catch {
    // The chat continues in memory
  }
}

/** One JSON record that is written at most every 200 ms, and at once when the page is hidden or closed. */
export function writeBehindStorage(storage: AssistantStorage, name: string) {
  let pending: (() => unknown) | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let isConnected = false

  const flush = () => {
    const getValue = pending
    clearTimeout(timer)
    timer = undefined
    pending = null
    if (getValue) ignoringFailure(() => storage.setItem(name, JSON.stringify(getValue())))
  }
  const flushWhenHidden = () => {
    if (document.visibilityState === 'hidden') flush()
  }

  return {
    /**
     * Calls back with the stored value, synchronously if the storage allows. Not called if there is no
     * readable value.
     */
    read(onValue: (value: unknown) => void): void {
      const parse = (text: string | null) => text && onValue(JSON.parse(text))
      ignoringFailure(() => {
        const text = storage.getItem(name)
        return text instanceof Promise ? text.then(parse) : parse(text)
      })
    },
    /** The value is only computed when it is written, so a streamed chunk costs nothing here. */
    write(getValue: () => unknown): void {
      if (!isConnected) return
      pending = getValue
      timer ??= setTimeout(flush, WRITE_DELAY_MS)
    },
    removeNow: () => ignoringFailure(() => storage.removeItem(name)),
    connect(): void {
      isConnected = true
      window.addEventListener('pagehide', flush)
      document.addEventListener('visibilitychange', flushWhenHidden)
    },
    dispose(): void {
      flush()
      isConnected = false
      window.removeEventListener('pagehide', flush)
      document.removeEventListener('visibilitychange', flushWhenHidden)
    },
  }
}
