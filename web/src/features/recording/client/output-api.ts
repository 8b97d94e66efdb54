/*
 * Reads session results from the v3 voice host, either with a single request or by polling until a
 * final state. Single reads and polling attempts share one request builder, and both turn thrown
 * errors into plain values. The polling loop decides by status code whether to go on, and tells an
 * optional callback about its start, partial results and end.
 */
import { sleep } from '@common/sleep.ts'
import type { ScribeHosts } from './hosts'
import { decodeStatusResponse } from './output-values'
import { textOf, toErrorResponse, type ScribeClientFailure } from './results'
import { TransportError, type ScribeTransport } from './transport/transport'

/**
 * Checking `ok` separates the two cases. The optional undefined members let callers read
 * `response` or `error_code` without narrowing first.
 */
type StatusResponse =
  | { ok: true; response: unknown; status_code: number; error_code?: undefined }
  | (ScribeClientFailure & { response?: undefined })

export type PollStatus = 'in-progress' | 'success' | 'failed' | 'timeout'

export interface PollUpdate {
  txn_id: string
  response: unknown
  status_code: number
  message: string
  poll_status: PollStatus
}

interface PollRequest {
  txn_id: string
  /** Milliseconds. Defaults to 120,000. */
  max_polling_time?: number
  template_id?: string
  document_id?: string
  dlp?: boolean
  onPartialResultCb?: (update: PollUpdate) => void
}

interface PollResponse {
  response: unknown
  status_code: number
  /** Absent after a success. */
  errorMessage?: string
}

const pollIntervalMs = 1000
/**
 * Counts failures in a row, since a 202 in between resets the counter.
 */
const maxFailures = 3

/** Reads a session's processing results. */
export class ScribeOutputApi {
  private readonly transport: ScribeTransport
  private readonly base: string

  constructor(transport: ScribeTransport, hosts: ScribeHosts) {
    this.transport = transport
    this.base = hosts.voiceV3
  }

  /**
   * Does not reject on a failed request: that, like an error while decoding, comes back as a
   * failure value.
   */
  async fetchV3Status(txnId: string, query?: string, timeout = 20_000): Promise<StatusResponse> {
    try {
      const { status, data } = await this.readStatus(txnId, query, timeout)
      return { ok: true, response: decodeStatusResponse(data), status_code: status }
    } catch (error) {
      return toErrorResponse(error, 'Failed to fetch status,')
    }
  }

  getTemplateOutput({ txn_id }: { txn_id: string }) {
    return this.fetchV3Status(txn_id)
  }

  getOutputTranscription({ txn_id }: { txn_id: string }) {
    return this.fetchV3Status(txn_id, 'transcript=true', 15_000)
  }

  async getChunkTranscript(
    txnId: string,
    chunk: string,
  ): Promise<{ success: true; data: unknown } | { success: false; error: string }> {
    const url = `${this.base}/transcript/${encodeURIComponent(txnId)}/${encodeURIComponent(chunk)}`
    try {
      const { data } = await this.transport.request({ method: 'GET', url, timeout: 10_000 })
      return { success: true, data }
    } catch (error) {
      // The service's own error code takes precedence; the general one is used only when the error
      // body has none.
      const code = bodyError(error)?.code
      return {
        success: false,
        error: code ?? toErrorResponse(error, 'Failed to fetch chunk transcript,').error_code,
      }
    }
  }

  /** Polls the status every second until the session's outputs are ready, reporting partial results. */
  async pollSessionOutput(request: PollRequest): Promise<PollResponse> {
    const report = (response: unknown, status_code: number, message: string, poll_status: PollStatus) =>
      request.onPartialResultCb?.({ txn_id: request.txn_id, response, status_code, message, poll_status })
    // Ends the polling: sends the last report and builds the matching return value. The message is
    // included as an error for every state except success.
    const finish = (response: unknown, status: number, message: string, result: PollStatus): PollResponse => {
      report(response, status, message, result)
      return { response, status_code: status, ...(result !== 'success' && { errorMessage: message }) }
    }
    const deadline = Date.now() + (request.max_polling_time ?? 120_000)
    try {
      // If the callback already throws here, polling stops before any request is sent, and the
      // error is returned without another report.
      report(null, 202, 'Polling for session output summary started', 'in-progress')
    } catch (error) {
      return { response: null, status_code: -1, errorMessage: `Polling failed: ${textOf(error)}` }
    }
    try {
      // The pause sits in the loop's update step, so the first request goes out at once and later
      // ones wait a second after the previous answer.
      for (let failures = 0; ; await sleep(pollIntervalMs)) {
        const { status, response, reason } = await this.attempt(request)
        // Checked after the attempt, so an answer that arrives past the deadline is discarded,
        // even a successful one. The total time can therefore exceed the limit by the length of a
        // request.
        if (Date.now() > deadline)
          return finish(null, 500, 'Timeout while fetching analysis results.', 'timeout')
        if (status === 401 || status === 403)
          return finish(response, status, 'Unauthorized or Forbidden', 'failed')
        if (status === 202) {
          failures = 0
          if (response) report(response, 202, 'Partial result received', 'in-progress')
        } else if (status === 400 || status >= 500) {
          // The sequence 500, 500, 202, 500 leaves the counter at 1 and polling goes on; three
          // such statuses without a 202 between them end it.
          if (++failures === maxFailures)
            return finish(null, status, reason || 'Backend error while fetching results.', 'failed')
        } else if (status >= 200 && status <= 299) {
          return finish(response, status, 'Template results generated successfully.', 'success')
        } else {
          // Statuses not handled above, such as 404, are final at once and are not retried.
          return finish(null, status, reason || 'Backend error while fetching results.', 'failed')
        }
      }
    } catch (error) {
      const message = `Polling error: ${textOf(error)}`
      try {
        // The error may have come from the callback itself, which is called again here and may
        // throw again. The inner catch then returns the same failure without a report.
        return finish(null, -1, message, 'failed')
      } catch {
        return { response: null, status_code: -1, errorMessage: message }
      }
    }
  }

  private async attempt({ txn_id, template_id, document_id, dlp }: PollRequest) {
    // Empty or missing options add no parameter, and `dlp` is sent only when it is true.
    const query = new URLSearchParams({
      ...(template_id && { template_id }),
      ...(document_id && { document_id }),
      ...(dlp && { dlp: 'true' }),
    })
    try {
      const { status, data } = await this.readStatus(txn_id, String(query), 20_000)
      // Request errors and answers take the same shape, so the loop can branch on the status
      // alone.
      return { status, response: decodeStatusResponse(data) ?? null, reason: '' }
    } catch (error) {
      const { status_code, message } = toErrorResponse(error, 'Failed to fetch status,')
      return { status: status_code, response: null, reason: bodyError(error)?.message ?? message }
    }
  }

  private readStatus(txnId: string, query: string | undefined, timeout: number) {
    // An empty query, as polling without options produces, adds no "?" to the URL.
    const url = `${this.base}/status/${encodeURIComponent(txnId)}${query ? `?${query}` : ''}`
    return this.transport.request({ method: 'GET', url, timeout })
  }
}

/**
 * Only a TransportError is read for a body, and the body's shape is merely assumed, so both fields
 * are optional and callers supply a fallback.
 */
function bodyError(error: unknown): { code?: string; message?: string } | undefined {
  return error instanceof TransportError
    ? (error.body as { error?: { code?: string; message?: string } } | undefined)?.error
    : undefined
}
