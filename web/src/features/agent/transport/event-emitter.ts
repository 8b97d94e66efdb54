type ArgumentsByEvent<Events> = Record<keyof Events, unknown[]>

/** Named events. A listener that throws stops the ones after it, and the caller of `emit` gets the error. */
export class EventEmitter<Events extends ArgumentsByEvent<Events>> {
  private readonly listeners = new Map<keyof Events, Set<unknown>>()

  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): void {
    this.listeners.set(name, (this.listeners.get(name) ?? new Set()).add(listener))
  }

  off<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): void {
    const listeners = this.listeners.get(name)
    listeners?.delete(listener)
    if (listeners?.size === 0) this.listeners.delete(name)
  }

  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): void {
    // Iterate over a copy: a listener that re-registers itself would otherwise be called forever
    const listeners = Array.from(this.listeners.get(name) ?? []) as ((...args: Events[Name]) => void)[]
    for (const listener of listeners) listener(...args)
  }

  removeAllListeners(): void {
    this.listeners.clear()
  }
}
