/** The recorded time, without the pauses. */
export class WidgetTimer {
  private readonly onTick: (text: string) => void
  /**
   * Meaningful only while ticking. After a pause it is no longer the real start, see `run`.
   */
  private startedAt = 0
  /**
   * The time recorded up to the last pause; not updated while ticking.
   */
  private elapsedMs = 0
  private ticking: ReturnType<typeof setInterval> | null = null

  constructor(onTick: (text: string) => void) {
    this.onTick = onTick
  }

  start(): void {
    this.elapsedMs = 0
    this.run()
  }

  pause(): void {
    if (this.ticking === null) return
    this.elapsedMs = Date.now() - this.startedAt
    clearInterval(this.ticking)
    this.ticking = null
  }

  resume(): void {
    if (this.ticking === null) this.run()
  }

  stop(): number {
    // Does nothing when already paused, so stopping twice returns the same duration.
    this.pause()
    return this.getDurationSeconds()
  }

  getDurationSeconds(): number {
    const elapsed = this.ticking === null ? this.elapsedMs : Date.now() - this.startedAt
    return Math.floor(elapsed / 1000)
  }

  /** Such as "0:00" or "12:05". */
  getFormatted(): string {
    const seconds = this.getDurationSeconds()
    return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  }

  private run(): void {
    if (this.ticking !== null) clearInterval(this.ticking)
    // Moves the start forward past the pauses: with 10 seconds recorded and a resume at second 60,
    // it becomes second 50, so second 65 shows '0:15'.
    this.startedAt = Date.now() - this.elapsedMs
    this.ticking = setInterval(() => this.onTick(this.getFormatted()), 1000)
    // The interval first fires after a second, so the text is updated here at once.
    this.onTick(this.getFormatted())
  }
}
