/**
 * The note agent's protocol: one request, with server-sent events in response. The host's transport can't
 * stream them.
 */
import { parseJson } from '@common/parse-json.ts'
import { repeatAfterRefresh } from '@common/repeat-after-refresh.ts'
import { retry } from '@common/retry.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { currentAccessToken } from '@/core/access-token'
import { getApiHost, getClientId } from '@/core/hosts'
import { handleAuthDead, handleForbidden, refreshUserToken } from '@/core/request'
import type { AgentEvent } from './run-snapshot'

export const RUN_FAILED = 'AG-UI run failed:'
export const CONNECTION_LOST = 'Connection lost before the note finished generating.'
/** How long the service may stay silent, before the note and within it. After a minute's pause, it often goes on. */
const SILENCE_LIMIT_MS = 180_000

export interface RunParams {
  sessionId: string
  templateId: string
  /** The note to generate; without it the service creates a new one. */
  documentId?: string | undefined
}

/** The service reads the session itself, so everything but the ids is sent empty. */
interface AgentRunRequest {
  thread_id: string
  run_id: string
  state: object
  messages: never[]
  tools: never[]
  context: never[]
  forwarded_props: object
}

/** Breaking out of the loop over the events aborts the request. */
export async function* agentEvents(
  params: RunParams,
  runId: string,
  signal: AbortSignal,
): AsyncGenerator<AgentEvent> {
  const unlessSilent = <T>(work: (signal: AbortSignal) => Promise<T>) =>
    withTimeLimit(SILENCE_LIMIT_MS, work, { signal, message: CONNECTION_LOST })
  const connect = async (limited: AbortSignal) => {
    const response = await sendRunRequest(() => post(params, runId, limited))
    if (response.ok) return response
    const { status, statusText } = response
    const text = await response.text().catch(() => '')
    throw new Error(`${RUN_FAILED} ${status} ${statusText} ${text}`, { cause: status })
  }
  const response = await retry(() => unlessSilent(connect), {
    // Repeating a request for a new note might create two
    attempts: params.documentId ? 3 : 1,
    delayMs: [1000, 4000],
    // A lost connection or a server's error may pass, while a refusal is final
    shouldRetry: (error) => !(Number((error as Error).cause) < 500),
    signal,
  })
  if (!response.body) throw new Error(`${RUN_FAILED} response has no body`)
  const reader = response.body.pipeThrough(new TextDecoderStream()).getReader()
  const read = () => unlessSilent(() => reader.read())
  let rest = ''
  try {
    for (let part = await read(); !part.done; part = await read()) {
      const blocks = (rest + part.value).split(/\r?\n\r?\n/)
      rest = blocks.pop()!
      yield* blocks.flatMap(eventIn)
    }
  } finally {
    reader.cancel().catch(() => {})
  }
  yield* eventIn(rest)
}

async function sendRunRequest(send: () => Promise<Response>): Promise<Response> {
  const response = await repeatAfterRefresh({
    send,
    statusOf: ({ status }) => status,
    refresh: refreshUserToken,
  })
  if (response.status === 401) handleAuthDead()
  if (response.status === 403) void handleForbidden()
  return response
}

function post({ sessionId, templateId, documentId }: RunParams, runId: string, signal: AbortSignal) {
  const query = documentId ? `?document_id=${encodeURIComponent(documentId)}` : ''
  const token = currentAccessToken()
  const request: AgentRunRequest = {
    thread_id: sessionId,
    run_id: runId,
    state: {},
    messages: [],
    tools: [],
    context: [],
    forwarded_props: {},
  }
  return fetch(`${getApiHost()}/voice/v1/scribe/agent/runs/${encodeURIComponent(templateId)}${query}`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Accept: 'text/event-stream',
      'client-id': getClientId(),
      ...(token && { Authorization: `Bearer ${token}` }),
      'x-protocol': 'ag-ui',
    },
    credentials: 'include',
    body: JSON.stringify(request),
    signal,
  })
}

/** Empty when the block has no parsable data. */
function eventIn(block: string): AgentEvent[] {
  const data = block.split(/[\r\n]+/).filter((line) => line.startsWith('data:'))
  const event = parseJson(data.map((line) => line.slice('data:'.length)).join('\n')) as
    | AgentEvent
    | null
    | undefined
  return event ? [event] : []
}
