/**
 * Holds the widget's state and the table of allowed changes. `transition` throws if the target
 * isn't listed for the current state; otherwise it stores the target and then tells the listeners.
 * No state lists itself, so going from 'paused' to 'paused' throws too. `reset` skips the table
 * and returns to 'collapsed' from anywhere.
 */
export type WidgetState = 'collapsed' | 'recording' | 'paused' | 'processing' | 'done' | 'error'

export const WIDGET_TRANSITIONS: Record<WidgetState, readonly WidgetState[]> = {
  collapsed: ['recording', 'error'],
  recording: ['paused', 'processing', 'error'],
  paused: ['recording', 'processing', 'error'],
  processing: ['done', 'error'],
  done: ['collapsed'],
  error: ['collapsed', 'recording'],
}

type Listener = (from: WidgetState, to: WidgetState) => void

export class WidgetStateMachine {
  private state: WidgetState = 'collapsed'
  private readonly listeners = new Set<Listener>()

  get current(): WidgetState {
    return this.state
  }

  canTransition(to: WidgetState): boolean {
    return WIDGET_TRANSITIONS[this.state].includes(to)
  }

  transition(to: WidgetState): void {
    const from = this.state
    if (!this.canTransition(to))
      throw new Error(`[NalvoScribe Widget] Invalid state transition: ${from} → ${to}`)
    this.state = to
    // Iterates over a copy, so a listener that adds or removes listeners doesn't affect this
    // round.
    for (const listener of Array.from(this.listeners)) listener(from, to)
  }

  onChange(listener: Listener): void {
    this.listeners.add(listener)
  }

  offChange(listener: Listener): void {
    this.listeners.delete(listener)
  }

  /** Does not notify listeners. */
  reset(): void {
    this.state = 'collapsed'
  }
}
