import { createRequire } from 'node:module'
import type * as Sentry from '@sentry/electron/main'
import type { HostEnvironment } from './environment.ts'
import type { Reporting } from './contracts.ts'

/** The part of the reporting service's client that the host uses. */
export type ReportingClient = Pick<
  typeof Sentry,
  'init' | 'captureException' | 'captureMessage' | 'addBreadcrumb' | 'setTag' | 'setUser'
>

const fatalComponents = new Set(['native_helper', 'uncaught_exception'])

/** Automatic breadcrumbs: they are noise, and a console line or URL could contain a patient's name. */
const droppedBreadcrumbs = new Set([
  'console',
  'http',
  'child_process',
  'navigation',
  'electron',
  'electron.net',
])

/** The host reports uncaught errors itself, and the pages have their own reporting. */
const unwantedIntegrations = new Set(['OnUncaughtException', 'OnUnhandledRejection', 'PreloadInjection'])

interface HostReporting extends Reporting {
  /** Configures the client. Later calls do nothing. Call it before the application is ready. */
  initCrashReporting(): void
}

/** Reports nothing if no DSN is configured or the client can't be loaded. */
export function createReporting(
  environment: HostEnvironment,
  loadClient: () => ReportingClient = loadSentry,
): HostReporting {
  const { platform, arch, packaged, version, settings } = environment
  let client: ReportingClient | null | undefined
  let initialised = false
  let sessionId: string | null = null

  function getClient(): ReportingClient | null {
    if (client !== undefined) return client
    client = null
    if (!settings.crashReportDsn) return client
    try {
      client = loadClient()
    } catch (error) {
      console.error('Error reporting is disabled, since its client could not be loaded:', error)
    }
    return client
  }

  /** The client's own failures must not reach the code that reports. */
  function withClient(tell: (client: ReportingClient) => void): void {
    try {
      const current = getClient()
      if (current) tell(current)
    } catch {
      // There is nowhere to report this.
    }
  }

  const commonTags = () => ({ platform, arch, ...(sessionId && { session_id: sessionId }) })
  const commonExtra = {
    isPackaged: packaged,
    appVersion: version,
    shellVersion: process.versions['electron'],
  }

  return {
    initCrashReporting() {
      if (initialised) return
      initialised = true
      withClient((sentry) =>
        sentry.init({
          dsn: settings.crashReportDsn,
          environment: packaged ? 'production' : 'development',
          release: `NalvoScribe@${version}`,
          tracePropagationTargets: [httpsUrlsOf(settings.makerDomain)],
          integrations: (all) => all.filter(({ name }) => !unwantedIntegrations.has(name)),
          // The client attaches the memory of a crashed window, which may hold what a patient said. It still deletes the
          // dump from the disk.
          beforeSend(event, hint) {
            hint.attachments = []
            return event
          },
          beforeBreadcrumb: (breadcrumb) =>
            droppedBreadcrumbs.has(breadcrumb.category ?? '') ? null : breadcrumb,
        }),
      )
    },
    reportError(error, { domain, component, tags, extra }) {
      const fatal = domain === 'crash' || fatalComponents.has(component ?? '')
      // Development builds have no reporting service, so log to the console.
      if (!packaged) console.error(`[${domain}${component ? `/${component}` : ''}]`, error)
      withClient((sentry) =>
        sentry.captureException(error instanceof Error ? error : new Error(String(error)), {
          ...(fatal && { level: 'fatal' as const }),
          tags: {
            ...commonTags(),
            domain,
            ...(component && { component }),
            ...(fatal && { critical: 'true' }),
            ...tags,
          },
          extra: { ...commonExtra, ...extra },
        }),
      )
    },
    reportEvent(name, data) {
      withClient((sentry) =>
        sentry.captureMessage(name, {
          level: 'info',
          tags: commonTags(),
          extra: { ...commonExtra, ...data },
        }),
      )
    },
    recordBreadcrumb(category, message, data, level = 'info') {
      withClient((sentry) =>
        sentry.addBreadcrumb({
          category,
          message,
          data: { ...data, ...(sessionId && { session_id: sessionId }) },
          level,
        }),
      )
    },
    setReportSessionId(id) {
      sessionId = id
      withClient((sentry) => sentry.setTag('session_id', id))
    },
    clearReportSessionId() {
      sessionId = null
      withClient((sentry) => sentry.setTag('session_id', undefined))
    },
    setReportUser: (id) => withClient((sentry) => sentry.setUser({ id })),
    clearReportUser: () => withClient((sentry) => sentry.setUser(null)),
  }
}

function httpsUrlsOf(domain: string): RegExp {
  return new RegExp(`^https://([^/?#@]+\\.)?${domain.replaceAll('.', '\\.')}(?=[:/?#]|$)`, 'i')
}

/** Loaded on first use: it is large, and a build without a DSN never needs it. */
function loadSentry(): ReportingClient {
  return createRequire(import.meta.url)('@sentry/electron/main') as ReportingClient
}
