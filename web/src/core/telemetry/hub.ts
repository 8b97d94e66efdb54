/** `type` says what the event was about, such as "start_recording". */
export interface TelemetryEvent {
  /** In lower snake case. */
  name: string
  type?: string | undefined
  properties?: Record<string, unknown> | undefined
}

export interface TelemetryErrorContext {
  domain: 'api' | 'auth' | 'recording' | 'processing' | 'patient' | 'crash' | 'infra'
  component?: string | undefined
  /** `error_code` holds the error's code. */
  tags?: Record<string, string> | undefined
  /** `session_id` identifies the related session. */
  extra?: Record<string, unknown> | undefined
}

export type TelemetryKind = 'track' | 'log' | 'error'

/** An adapter for one reporting service. Log events are also passed to its `track`. */
export interface TelemetryProvider {
  readonly name: string
  readonly handles: readonly TelemetryKind[]
  track(event: TelemetryEvent): void
  error(error: unknown, context: TelemetryErrorContext): void
  identify(id: string, traits?: Record<string, unknown>): void
  setContext(props: Record<string, unknown>): void
  reset(): void
}

/** A call for the providers of one kind, or for every provider when it has none. */
interface Call {
  kind: TelemetryKind | null
  make: (provider: TelemetryProvider) => void
}

const bufferLimit = 200

/**
 * All telemetry goes through this hub, which is independent of any reporting service. Calls made before a provider
 * registers are buffered, and replayed to each provider of their kind. No method throws.
 */
export class TelemetryHub {
  private readonly providers: TelemetryProvider[] = []
  private readonly kept: Call[] = []

  /** A usage event, for the product analytics. */
  track(event: TelemetryEvent): void {
    this.dispatch({ kind: 'track', make: (provider) => provider.track(event) })
  }

  /** A diagnostic event, recorded as a breadcrumb for crash reports. */
  log(event: TelemetryEvent): void {
    this.dispatch({ kind: 'log', make: (provider) => provider.track(event) })
  }

  error(error: unknown, context: TelemetryErrorContext): void {
    this.dispatch({ kind: 'error', make: (provider) => provider.error(error, context) })
  }

  identify(id: string, traits?: Record<string, unknown>): void {
    this.dispatch({ kind: null, make: (provider) => provider.identify(id, traits) })
  }

  /** Attached to everything that is reported from now on. */
  setContext(props: Record<string, unknown>): void {
    this.dispatch({ kind: null, make: (provider) => provider.setContext(props) })
  }

  reset(): void {
    this.dispatch({ kind: null, make: (provider) => provider.reset() })
  }

  register(provider: TelemetryProvider): void {
    this.providers.push(provider)
    for (const call of this.kept) deliver(call, provider)
  }

  private dispatch(call: Call): void {
    const targets = this.providers.filter((provider) => isFor(call, provider))
    if (!targets.length && this.kept.length < bufferLimit) this.kept.push(call)
    for (const provider of targets) deliver(call, provider)
  }
}

const isFor = ({ kind }: Call, provider: TelemetryProvider) =>
  kind === null || provider.handles.includes(kind)

function deliver(call: Call, provider: TelemetryProvider): void {
  if (!isFor(call, provider)) return
  try {
    call.make(provider)
  } catch {
    // Telemetry must never make its caller fail.
  }
}
