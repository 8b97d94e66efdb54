/*
 * Turns log events into breadcrumbs and log lines, and errors into captured exceptions with a log
 * line beside each. `init` keeps the base tags and `setContext` the session, and both go into the
 * later log lines, where the values of the event or error itself win.
 */
import { addBreadcrumb, captureException, init, logger, setTag, setUser } from '@sentry/react'
import { errorText } from '@common/error-text.ts'
import type { TelemetryErrorContext, TelemetryEvent, TelemetryProvider } from './hub'

/** Errors after which a doctor is left without a session or its notes. */
const criticalCodes = new Set([
  'processing_failed',
  'create_session_failed',
  'session_end_failed',
  'chunk_limit_reached',
])

/** Dropped, because they could contain what a patient said. Only the application's own events become breadcrumbs. */
const automaticBreadcrumbs = new Set(['fetch', 'xhr', 'console', 'ui.click', 'ui.input', 'navigation'])

/** Sends log events and errors to the crash reports. Does nothing without a DSN. */
export class SentryProvider implements TelemetryProvider {
  readonly name = 'sentry'
  readonly handles = ['log', 'error'] as const
  private baseTags: Record<string, string> = {}
  private sessionId: string | undefined

  init(options: {
    dsn: string
    environment?: string
    release?: string
    tags?: Record<string, string>
  }): void {
    const { dsn, environment = 'production', release, tags = {} } = options
    if (!dsn) return
    init({
      dsn,
      environment,
      release,
      dataCollection: { userInfo: false, cookies: false, httpHeaders: false, httpBodies: [] },
      // Returning null drops the crumb. One without a category is looked up as '', which is not in
      // the set, so it is kept.
      beforeBreadcrumb: (crumb) => (automaticBreadcrumbs.has(crumb.category ?? '') ? null : crumb),
    })
    this.baseTags = tags
    for (const [name, value] of Object.entries(tags)) setTag(name, value)
  }

  track({ name, type, properties }: TelemetryEvent): void {
    const message = type ?? name
    addBreadcrumb({ category: type ?? 'app', message, data: properties, level: 'info' })
    // The order matters: a `session_id` among the properties replaces the stored one. A start that
    // is blocked without a session is therefore logged with "none".
    logger.info(message, { ...this.baseTags, session_id: this.sessionId, ...properties })
  }

  error(error: unknown, { domain, component, tags, extra }: TelemetryErrorContext): void {
    // An error without a code is looked up as '' and so counts as an ordinary one. With
    // "chunk_limit_reached" it gets the level "fatal" and the tag `critical: 'true'`.
    const critical = criticalCodes.has(tags?.['error_code'] ?? '')
    const sessionId = extra?.['session_id']
    const reportTags = {
      domain,
      ...(component ? { component } : {}),
      ...(sessionId ? { session_id: sessionId as string } : {}),
      ...(critical ? { critical: 'true' } : {}),
      ...tags,
    }
    captureException(error, { ...(critical ? { level: 'fatal' } : {}), tags: reportTags, extra })
    const message = errorText(error)
    const write = critical ? logger.fatal : logger.error
    write(message, { ...this.baseTags, session_id: this.sessionId, ...extra, ...reportTags })
  }

  identify(id: string, traits?: Record<string, unknown>): void {
    setUser({ id, ...traits })
  }

  setContext(props: Record<string, unknown>): void {
    for (const [name, value] of Object.entries(props)) setTag(name, value as string)
    // Tests for the key and not for its value, so an undefined `session_id` clears the stored
    // session, while context about something else leaves it alone.
    if ('session_id' in props) this.sessionId = props['session_id'] as string
  }

  reset(): void {
    setUser(null)
    this.sessionId = undefined
  }
}
