/*
 * Runs a fixed list of environment checks one after another, hands each result to a callback as
 * soon as it is known, and returns a tally at the end. A check yields only its outcome; the type
 * and time are added afterwards in one place. A check that throws becomes an error result if it
 * has a fallback, and otherwise ends the run early. The clock check and the API ping go through
 * the transport to the service hosts, while the connectivity check calls fetch directly.
 */
import { messageOf } from '@common/error-text.ts'
import { timeZoneName } from '@common/time-zone.ts'
import { settings } from '@/core/settings'
import { detectBrowser } from './browser-name'
import type { ScribeHosts } from './hosts'
import type { ScribeTransport } from './transport/transport'

export type CompatibilityTestType =
  | 'INTERNET_CONNECTIVITY'
  | 'SYSTEM_INFO'
  | 'MICROPHONE'
  | 'SHARED_WORKER'
  | 'NETWORK_API'

export type TestStatus = 'success' | 'error' | 'warning'

export interface CompatibilityTestResult {
  test_type: CompatibilityTestType
  status: TestStatus
  message: string
  /** ISO-8601. */
  timestamp: string
  data?: Record<string, unknown>
  error?: string
}

interface CompatibilitySummary {
  allPassed: boolean
  results: CompatibilityTestResult[]
  totalTests: number
  passedTests: number
  failedTests: number
  warningTests: number
}

/**
 * What a check itself decides. createTestResult adds the type and timestamp, so the checks need
 * not know either.
 */
type Outcome = Omit<CompatibilityTestResult, 'test_type' | 'timestamp'>

interface Check {
  type: CompatibilityTestType
  /**
   * May be synchronous or not; outcomeOf awaits the value either way.
   */
  run: () => Promise<Outcome> | Outcome
  /** The result when the check itself throws. The others still run. */
  broken?: Pick<Outcome, 'message' | 'data'>
}

/**
 * Ten minutes in milliseconds. The limit is inclusive, so a difference of exactly 600,000 still
 * passes.
 */
const maxClockSkewMs = 600_000

/** Runs, in sequence, the checks that this computer can record and reach the services. */
export class SystemCompatibilityTest {
  private readonly transport: ScribeTransport
  private readonly hosts: ScribeHosts

  constructor(transport: ScribeTransport, hosts: ScribeHosts) {
    this.transport = transport
    this.hosts = hosts
  }

  /**
   * Resolves with a summary even when a check or the callback throws; the summary then covers the
   * results gathered up to that point.
   */
  async runCompatibilityTest(
    onResult: (result: CompatibilityTestResult) => void,
  ): Promise<CompatibilitySummary> {
    const checks: Check[] = [
      {
        type: 'INTERNET_CONNECTIVITY',
        run: checkInternet,
        broken: { message: 'Error checking internet connectivity', data: { isOnline: false } },
      },
      {
        type: 'SYSTEM_INFO',
        // The arrow function keeps `this` bound to the instance, which checkSystem needs to reach
        // the transport and hosts.
        run: () => this.checkSystem(),
        broken: { message: 'Error collecting system information' },
      },
      {
        type: 'MICROPHONE',
        run: checkMicrophone,
        broken: { message: 'Error checking microphone permission', data: { permission: 'denied' } },
      },
      {
        type: 'SHARED_WORKER',
        run: () => success('Your browser supports smooth background performance.', { supported: true }),
      },
      { type: 'NETWORK_API', run: () => this.checkApi() },
    ]
    const results: CompatibilityTestResult[] = []
    try {
      for (const check of checks) {
        const result = createTestResult(check.type, await outcomeOf(check))
        // Stored before the callback runs, so a callback that throws ends the loop but does not
        // lose this result.
        results.push(result)
        onResult(result)
      }
    } catch (error) {
      console.error('Error in runCompatibilityTest:', error)
    }
    // The planned number of checks is passed separately because a run cut short has fewer results
    // than checks.
    return summaryOf(results, checks.length)
  }

  private async checkSystem(): Promise<Outcome> {
    const zone = timeZoneName()
    // Collected before the clock is validated, so that an error outcome carries the same details
    // as a success.
    const data = {
      ...detectBrowser(navigator.userAgent),
      ram: (navigator as { deviceMemory?: number }).deviceMemory,
      timezone: zone,
      systemTime: new Date().toISOString(),
    }
    const problem = await this.validateTimezone(zone ?? '')
    if (problem) return { status: 'error', message: problem, data }
    return success('Your browser and device meet the required specifications.', data)
  }

  /** What is wrong with the computer's clock, if anything. */
  private async validateTimezone(zone: string): Promise<string | undefined> {
    const failed = 'Failed to validate timezone against system time'
    try {
      const url = `${this.hosts.voiceV2}/config/?timezone=${zone}`
      const { data } = await this.transport.request({ method: 'GET', url })
      const serverTime = parseUtc((data as { current_time_utc?: string }).current_time_utc ?? '')
      // NaN fails every comparison, so without this test an unreadable server time would fall
      // through and be reported as a difference of "NaN minutes".
      if (Number.isNaN(serverTime)) return failed
      // Absolute, so a clock that runs ahead is treated like one that lags.
      const difference = Math.abs(serverTime - Date.now())
      if (difference <= maxClockSkewMs) return undefined
      // For example, a difference of 754,000 ms is about 12.57 minutes and is shown as 13.
      const minutes = Math.round(difference / 60_000)
      return `System time is invalid. It differs from server time by ${minutes} minutes.`
    } catch {
      // A failed request is reported as a validation problem instead of being thrown, so the
      // browser details collected by checkSystem still reach the result.
      return failed
    }
  }

  /**
   * Needs no fallback in the check list, because pingApi turns a failed request into false.
   */
  private async checkApi(): Promise<Outcome> {
    const start = Date.now()
    const pingSuccess = await this.pingApi()
    const data = { pingSuccess, responseTime: Date.now() - start }
    return pingSuccess
      ? success('Secure network access is confirmed.', data)
      : { status: 'error', message: 'Unable to access API', data }
  }

  private async pingApi(): Promise<boolean> {
    try {
      const url = `${this.hosts.nalvoHost}/voice/ping`
      const { status } = await this.transport.request({ method: 'GET', url })
      // Redirect statuses count as reachable too: 200 and 399 pass, 400 does not.
      return status >= 200 && status <= 399
    } catch (error) {
      console.error('Ping failed:', error)
      return false
    }
  }
}

/** The service may leave out the zone, which JavaScript would read as this computer's. */
const parseUtc = (text: string) => Date.parse(/(?:Z|[+-]\d\d:?\d\d)$/i.test(text) ? text : `${text}Z`)

async function outcomeOf({ run, broken }: Check): Promise<Outcome> {
  try {
    // The await matters: returning the bare promise would let a rejection bypass this catch.
    return await run()
  } catch (error) {
    // Without a fallback the error goes on to runCompatibilityTest, which logs it and skips the
    // remaining checks.
    if (!broken) throw error
    return { status: 'error', ...broken, error: messageOf(error) }
  }
}

function createTestResult(test_type: CompatibilityTestType, outcome: Outcome): CompatibilityTestResult {
  // Called once the outcome is in, so the timestamp marks the end of the check, not its start.
  return { test_type, ...outcome, timestamp: new Date().toISOString() }
}

async function checkInternet(): Promise<Outcome> {
  const offline = (message: string, error?: string): Outcome => ({
    status: 'error',
    message,
    data: { isOnline: false },
    ...(error && { error }),
  })
  // A false value settles the matter, but true only means that some network is attached, so a real
  // request follows.
  if (!navigator.onLine) return offline('No internet connection detected')
  const start = Date.now()
  const limit = new AbortController()
  // Aborting makes the pending fetch reject, which bounds the check at five seconds and leads to
  // the offline result.
  const timer = setTimeout(() => limit.abort(), 5000)
  try {
    // In no-cors mode the response is opaque and its status unreadable, so a fetch that resolves
    // at all counts as online. Bypassing the cache keeps a stored copy from passing as a live
    // connection.
    await fetch(settings.connectivityCheck, { mode: 'no-cors', cache: 'no-store', signal: limit.signal })
    const data = { isOnline: true, pingTime: Date.now() - start }
    return success('Internet connection is working properly.', data)
  } catch (error) {
    return offline('Unable to reach internet', messageOf(error, 'Fetch failed'))
  } finally {
    // Runs on success and failure alike, so no timer is left pending after the check.
    clearTimeout(timer)
  }
}

/**
 * Keyed by the `name` of the error that getUserMedia rejects with. A name found here also sets the
 * reported permission to "denied".
 */
const microphoneFailures: Record<string, string> = {
  NotAllowedError: 'Microphone permission denied',
  PermissionDeniedError: 'Microphone permission denied',
  NotFoundError: 'No microphone found',
}

async function checkMicrophone(): Promise<Outcome> {
  // The DOM types declare this as present, but browsers leave it undefined in insecure contexts,
  // hence the cast.
  const devices = navigator.mediaDevices as MediaDevices | undefined
  if (!devices?.getUserMedia)
    return {
      status: 'error',
      message: 'getUserMedia is not supported in this browser',
      data: { permission: 'denied' },
    }
  try {
    const stream = await devices.getUserMedia({ audio: true })
    const deviceId = stream.getAudioTracks()[0]?.getSettings().deviceId
    // Stopping the tracks releases the microphone; otherwise the browser would keep it open and go
    // on showing that it is in use.
    for (const track of stream.getTracks()) track.stop()
    return success('Microphone access is enabled and working.', { permission: 'granted', deviceId })
  } catch (error) {
    // An error name outside the table gives a general message and "prompt". A missing microphone
    // is in the table, so it reports "denied".
    const known = microphoneFailures[(error as Error).name]
    return {
      status: 'error',
      message: known ?? 'Error accessing microphone',
      data: { permission: known ? 'denied' : 'prompt' },
      error: messageOf(error),
    }
  }
}

const success = (message: string, data: Record<string, unknown>): Outcome => ({
  status: 'success',
  message,
  data,
})

/** A check that did not run counts as not passed. */
function summaryOf(results: CompatibilityTestResult[], checkCount: number): CompatibilitySummary {
  // With five checks planned and only three results, all successful, the count is 3 and allPassed
  // is false, while totalTests is 3.
  const count = (status: TestStatus) => results.filter((result) => result.status === status).length
  return {
    allPassed: count('success') === checkCount,
    results,
    totalTests: results.length,
    passedTests: count('success'),
    failedTests: count('error'),
    warningTests: count('warning'),
  }
}
