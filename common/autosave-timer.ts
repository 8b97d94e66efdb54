const PAUSE_MS = 3000
const MAX_WAIT_MS = 10_000

/** Calls `save` when the doctor pauses, and from time to time while they don't. */
export class AutosaveTimer {
  private readonly save: () => void
  private timer: ReturnType<typeof setTimeout> | undefined
  private latestSaveAt = 0

  constructor(save: () => void) {
    this.save = save
  }

  /** Call this at each change. */
  restart(): void {
    const now = performance.now()
    if (this.timer === undefined) this.latestSaveAt = now + MAX_WAIT_MS
    clearTimeout(this.timer)
    this.timer = setTimeout(
      () => {
        this.timer = undefined
        this.save()
      },
      Math.min(PAUSE_MS, this.latestSaveAt - now),
    )
  }

  stop(): void {
    clearTimeout(this.timer)
    this.timer = undefined
  }
}
