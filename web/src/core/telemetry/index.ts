import { errorText } from '@common/error-text.ts'
import { getAppVersion, getFlavour } from '../platform'
import { settings } from '../settings'
import { TelemetryHub, type TelemetryProvider } from './hub'

export type { TelemetryErrorContext, TelemetryEvent } from './hub'

/** Reports usage events (`track`), diagnostic events (`log`) and errors (`error`). Never throws. */
export const telemetry = new TelemetryHub()

/** Loads the reporting clients, which are not part of the first screen's scripts. Never rejects. */
export async function initTelemetry(): Promise<void> {
  await Promise.all([
    register('mixpanel', async () => {
      const { MixpanelProvider } = await import('./mixpanel')
      const provider = new MixpanelProvider()
      provider.init({ ...settings.analytics, debug: true })
      return provider
    }),
    register('sentry', async () => {
      const { SentryProvider } = await import('./sentry')
      const version = getAppVersion()
      const tags = { flavour: getFlavour(), ...(version ? { app_version: version } : {}) }
      const provider = new SentryProvider()
      provider.init({ dsn: settings.crashReports.dsn, tags })
      return provider
    }),
  ])
}

async function register(name: string, load: () => Promise<TelemetryProvider>): Promise<void> {
  try {
    telemetry.register(await load())
  } catch (error) {
    console.error(`Telemetry provider "${name}" failed to initialise:`, error)
    const message = errorText(error)
    telemetry.track({ name: 'analytics_init_failed', properties: { provider: name, message } })
  }
}

/** UUID is the signed-in user, BID the workspace, OID the doctor. */
export function identifyTelemetryUser(user: { UUID: string; BID?: string; OID?: string }): void {
  telemetry.identify(user.UUID, { BID: user.BID, OID: user.OID, Flavour: getFlavour() })
}

export function setTelemetrySession(sessionId: string): void {
  telemetry.setContext({ session_id: sessionId })
}

export function resetTelemetry(): void {
  telemetry.reset()
}

/** Logs that a recording action was blocked, and why: "in_flight", "no_session", "phase_not_endable". */
export function logBlocked(
  action: string,
  sessionId: string | null | undefined,
  reason: string,
  phase?: string | null,
  errorCode?: string,
): void {
  telemetry.log({
    name: `${action}_blocked`,
    properties: {
      session_id: sessionId || 'none',
      reason,
      phase: phase || 'none',
      ...(errorCode ? { error_code: errorCode } : {}),
    },
  })
}

/** Logs an event of the assistant's panel, tools or suggestions as "ask_ai_<event>". */
export function logAskAiEvent(event: string, sessionId: string, properties: object = {}): void {
  telemetry.log({ name: `ask_ai_${event}`, properties: { session_id: sessionId, ...properties } })
}
