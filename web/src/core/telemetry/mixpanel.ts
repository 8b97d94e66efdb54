/*
 * Forwards events, the user and context to the `mixpanel-browser` library. `init` sets the one
 * flag that the sending methods check, so whatever is called before it, or without a token, is
 * dropped here.
 */
import mixpanel from 'mixpanel-browser/src/loaders/loader-module-core'
import type { TelemetryEvent, TelemetryProvider } from './hub'

/** Sends usage events to the product analytics. Without a token nothing leaves the page. */
export class MixpanelProvider implements TelemetryProvider {
  readonly name = 'mixpanel'
  readonly handles = ['track'] as const
  private on = false

  init(options: { token: string; endpoint?: string; debug: boolean }): void {
    const { token, endpoint, debug } = options
    if (!token) return
    mixpanel.init(token, { debug, ...(endpoint ? { api_host: endpoint } : {}) })
    this.on = true
  }

  track({ name, type, properties }: TelemetryEvent): void {
    // The properties are spread last, so an `event_type` of their own wins: type "button" with
    // `event_type: 'own'` is sent as "own".
    if (this.on) mixpanel.track(name, { ...(type ? { event_type: type } : {}), ...properties })
  }

  error(): void {}

  identify(id: string, traits?: Record<string, unknown>): void {
    if (!this.on) return
    mixpanel.identify(id)
    if (traits) mixpanel.register(traits)
  }

  setContext(props: Record<string, unknown>): void {
    if (this.on) mixpanel.register(props)
  }

  reset(): void {
    if (this.on) mixpanel.reset()
  }
}
