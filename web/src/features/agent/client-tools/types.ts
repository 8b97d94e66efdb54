export const CLIENT_TOOLS_PROTOCOL_VERSION = '1'
export const CLIENT_TOOLS_MAX_RESULT_BYTES = 256 * 1024
export const CLIENT_TOOL_DEFAULT_TIMEOUT_MS = 30_000
export const CLIENT_TOOL_PROGRESS_THROTTLE_MS = 250
export const CLIENT_TOOL_NAME_PATTERN = /^[a-zA-Z0-9_-]{1,64}$/

export const CLIENT_TOOL_ERROR_CODES = {
  EXECUTION_FAILED: 'execution_failed',
  TIMEOUT: 'timeout',
  RESULT_TOO_LARGE: 'result_too_large',
} as const

export type RequestId = string | number

/** The description of a tool that is sent to the agent. */
export interface ClientToolDeclaration {
  name: string
  description: string
  inputSchema: object
  outputSchema?: object
  annotations?: { title?: string; readOnlyHint?: boolean }
}

/** A tool that runs in the page when the agent calls it. */
export interface ClientToolDefinition<Args = unknown> extends ClientToolDeclaration {
  /** Checks the raw arguments, and throws when they are invalid. */
  parse?(this: void, raw: unknown): Args
  run(this: void, args: Args, context: ClientToolContext): unknown
  timeoutMs?: number
}

/** The declarations' hash, with the declarations themselves unless the agent has them already. */
export interface ClientToolsPayload {
  hash: string
  tools?: ClientToolDeclaration[]
}

export interface ProgressUpdate {
  progress?: number
  total?: number
  message?: string
}

export interface ClientToolContext {
  requestId: RequestId
  /** The agent's message that carried the call. */
  messageId?: string
  /** Aborts on timeout, when the agent cancels the call, and when the session ends. */
  signal: AbortSignal
  progress: (update: ProgressUpdate) => void
}

export interface CallToolResult {
  content: { type: 'text'; text: string }[]
  structuredContent?: Record<string, unknown>
  isError?: boolean
}

interface RpcError {
  code: number
  message: string
  data?: unknown
}

export type ToolOutcome = CallToolResult | { error: RpcError }

export interface ToolCallIdentity {
  requestId: RequestId
  name: string
  title?: string
  messageId?: string
}

export type ClientToolEvent = ToolCallIdentity &
  (
    | { type: 'call'; arguments: Record<string, unknown> }
    | ({ type: 'progress' } & ProgressUpdate)
    | { type: 'result'; result: ToolOutcome; durationMs: number }
  )
