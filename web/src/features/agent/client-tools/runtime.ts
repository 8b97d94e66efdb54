/*
 * Takes JSON-RPC messages from the agent, runs the named tool from the registry and hands the
 * outcome to the transport. A new call passes from handleMessage to execute, which records it in
 * the in-flight map, and then to run, which awaits the tool. Results, bad arguments, timeouts and
 * cancellations meet in finish, where the first one settles the call and removes it from the map.
 * Separately, the class remembers the last declared hash to decide whether an outgoing message
 * needs the full tool list.
 */
import { errorText } from '@common/error-text.ts'
import {
  isCancelledNotification,
  isToolsCallRequest,
  JSON_RPC_ERRORS,
  rpcError,
  rpcProgress,
  rpcResult,
  type ToolsCallRequest,
} from './json-rpc'
import { ProgressThrottle } from './progress-throttle'
import type { ClientToolRegistry } from './registry'
import { enforceSize, errorResult, toCallToolResult, toErrorResult } from './results'
import {
  CLIENT_TOOL_DEFAULT_TIMEOUT_MS,
  CLIENT_TOOL_ERROR_CODES,
  CLIENT_TOOL_PROGRESS_THROTTLE_MS,
  CLIENT_TOOLS_MAX_RESULT_BYTES,
  type ClientToolDefinition,
  type ClientToolEvent,
  type ClientToolsPayload,
  type ProgressUpdate,
  type RequestId,
  type ToolCallIdentity,
  type ToolOutcome,
} from './types'

interface ClientToolRuntimeOptions {
  registry: ClientToolRegistry
  transport: { send: (message: object) => void }
  maxResultBytes?: number
  defaultTimeoutMs?: number
  progressThrottleMs?: number
  onEvent?: (event: ClientToolEvent) => void
  onError?: (error: unknown) => void
}

/**
 * Of these, just 'backend_cancelled' suppresses the reply; a timeout and the session's end still
 * try to send one.
 */
type AbortKind = 'timeout' | 'backend_cancelled' | 'session_ended'

interface InflightToolCall {
  identity: ToolCallIdentity
  startedAt: number
  timeoutMs: number
  timer: ReturnType<typeof setTimeout>
  controller: AbortController
  progressToken?: RequestId
  progressStep: number
  throttle: ProgressThrottle
  finished: boolean
}

/**
 * Bounds the memory for duplicate detection. An id that comes back after 200 newer ones counts as
 * new and runs again.
 */
const REMEMBERED_IDS = 200

/**
 * A protocol-level failure, which finish sends as an RPC error. A tool that ran and failed yields
 * a normal result with isError instead.
 */
const failure = (code: number, message: string, data?: unknown): ToolOutcome => ({
  error: { code, message, data },
})

/** Runs the agent's tool calls, and sends one reply for each unless the agent cancelled it. */
export class ClientToolRuntime {
  private readonly options: ClientToolRuntimeOptions
  /** By id as a string: 7 and "7" are the same call. */
  private readonly inflight = new Map<string, InflightToolCall>()
  private readonly seenIds = new Set<string>()
  /**
   * Undefined forces the full declarations into the next payload.
   */
  private lastSentHash?: string
  /**
   * Stays true once set, so a registry that becomes empty later is still declared and the agent
   * learns that the tools are gone.
   */
  private everDeclared = false

  constructor(options: ClientToolRuntimeOptions) {
    this.options = options
  }

  /** Returns whether the message was a call or a cancellation. */
  handleMessage(message: unknown, { messageId }: { messageId?: string } = {}): boolean {
    if (isToolsCallRequest(message)) {
      // A repeated id is dropped without a second run or reply, but still counts as handled.
      if (this.isFirstSight(String(message.id))) this.execute(message, messageId)
      return true
    }
    if (!isCancelledNotification(message)) return false
    const call = this.inflight.get(String(message.params.requestId))
    // A cancellation for an unknown or already finished call has no effect.
    if (call) this.abort(call, 'backend_cancelled')
    return true
  }

  abortAll(): void {
    // Finishing a call deletes its entry during this loop; a Map iterator allows that and still
    // reaches the remaining entries.
    for (const call of this.inflight.values()) this.abort(call, 'session_ended')
  }

  /** The tool declarations to attach to the next outgoing message. */
  declarationsForSend(): ClientToolsPayload | undefined {
    const { registry } = this.options
    if (registry.size() === 0 && !this.everDeclared) return undefined
    const hash = registry.hash()
    if (hash === this.lastSentHash) return { hash }
    // Recorded before the caller has sent the payload. If that send fails, markDeclarationsUnsent
    // has to be called, or later payloads carry the hash alone.
    this.markDeclarationsSent(hash)
    return { hash, tools: registry.declarations() }
  }

  markDeclarationsSent(hash: string): void {
    this.lastSentHash = hash
    this.everDeclared = true
  }

  /**
   * Leaves everDeclared as it is, so even an empty registry is declared again.
   */
  markDeclarationsUnsent(): void {
    this.lastSentHash = undefined
  }

  private isFirstSight(id: string): boolean {
    if (this.seenIds.has(id)) return false
    this.seenIds.add(id)
    // A Set iterates in insertion order, so the first value is the oldest: adding the 201st id
    // evicts the first.
    if (this.seenIds.size > REMEMBERED_IDS) this.seenIds.delete(this.seenIds.values().next().value!)
    return true
  }

  private execute({ id, params }: ToolsCallRequest, envelopeId?: string): void {
    const { name, arguments: raw = {}, _meta } = params
    const tool = this.options.registry.get(name)
    const messageId = envelopeId || _meta?.message_id
    const identity = { requestId: id, name, title: tool?.annotations?.title, messageId }
    const timeoutMs = tool?.timeoutMs ?? this.options.defaultTimeoutMs ?? CLIENT_TOOL_DEFAULT_TIMEOUT_MS
    const throttleMs = this.options.progressThrottleMs ?? CLIENT_TOOL_PROGRESS_THROTTLE_MS
    // The timer's callback can refer to call inside its own initialiser because it runs later,
    // when the constant is set.
    const call: InflightToolCall = {
      identity,
      startedAt: Date.now(),
      timeoutMs,
      timer: setTimeout(() => this.abort(call, 'timeout'), timeoutMs),
      controller: new AbortController(),
      progressToken: _meta?.progressToken ?? undefined,
      progressStep: 0,
      throttle: new ProgressThrottle((message) => this.send(message), throttleMs),
      finished: false,
    }
    this.inflight.set(String(id), call)
    // Emitted before the tool is looked at, so listeners get a call event ahead of the result even
    // for an unknown tool or invalid arguments.
    this.emit({ type: 'call', ...identity, arguments: raw })

    if (!tool) return this.finish(call, failure(JSON_RPC_ERRORS.METHOD_NOT_FOUND, `Unknown tool: ${name}`))
    try {
      // Parsing happens synchronously, inside this try, so its errors become INVALID_PARAMS.
      // Errors from the tool itself are caught in run, whose promise isn't awaited.
      void this.run(call, tool, tool.parse ? tool.parse(raw) : raw)
    } catch (error) {
      this.finish(
        call,
        failure(JSON_RPC_ERRORS.INVALID_PARAMS, 'Invalid params', { message: errorText(error) }),
      )
    }
  }

  private async run(call: InflightToolCall, tool: ClientToolDefinition, args: unknown): Promise<void> {
    // Never run a tool synchronously inside the message handler
    await Promise.resolve()
    // A cancellation can arrive before this continuation; the tool then never starts.
    if (call.finished) return
    const { requestId, messageId } = call.identity
    const progress = (update: ProgressUpdate) => this.reportProgress(call, update)
    let result
    try {
      // The conversion is inside the try too: a returned object that JSON can't represent, such as
      // a cyclic one, becomes an execution error.
      result = toCallToolResult(
        await tool.run(args, { requestId, messageId, signal: call.controller.signal, progress }),
      )
    } catch (error) {
      result = toErrorResult(error, CLIENT_TOOL_ERROR_CODES.EXECUTION_FAILED)
    }
    this.finish(call, enforceSize(result, this.options.maxResultBytes ?? CLIENT_TOOLS_MAX_RESULT_BYTES))
  }

  /**
   * Settles the call before firing the signal, because abort listeners run synchronously and could
   * otherwise report progress on an open call. A tool that ignores the signal keeps running, but
   * its result is dropped.
   */
  private abort(call: InflightToolCall, abortKind: AbortKind): void {
    const timedOut = `Tool "${call.identity.name}" timed out after ${call.timeoutMs} ms`
    if (abortKind === 'timeout') this.finish(call, errorResult(CLIENT_TOOL_ERROR_CODES.TIMEOUT, timedOut))
    else if (abortKind === 'session_ended')
      this.finish(call, failure(JSON_RPC_ERRORS.CANCELLED, 'Request cancelled'))
    else this.finish(call, failure(JSON_RPC_ERRORS.CANCELLED, 'Cancelled by server'), { reply: false })
    call.controller.abort()
  }

  /** The first outcome wins: what a tool returns after an abort is dropped. */
  private finish(call: InflightToolCall, result: ToolOutcome, { reply = true } = {}): void {
    if (call.finished) return
    const { requestId } = call.identity
    call.finished = true
    clearTimeout(call.timer)
    // Comes before the reply, so that progress still held back doesn't follow the result.
    call.throttle.flush()
    this.inflight.delete(String(requestId))
    if (reply)
      this.send(
        'content' in result
          ? rpcResult(requestId, result)
          : rpcError(requestId, result.error.code, result.error.message, result.error.data),
      )
    // Emitted even when no reply is sent, so listeners also see calls that the agent cancelled.
    this.emit({ type: 'result', ...call.identity, result, durationMs: Date.now() - call.startedAt })
  }

  private reportProgress(call: InflightToolCall, update: ProgressUpdate): void {
    if (call.finished) return
    // Counts updates that bring their own number as well: {}, {progress: 50}, {} report 1, 50 and
    // 3.
    call.progressStep++
    const { message, total, progress = call.progressStep } = update
    this.emit({ type: 'progress', ...call.identity, message, progress, total })
    // Listeners get updates unthrottled; the agent gets them through the throttle, and only if it
    // supplied a token.
    if (call.progressToken !== undefined)
      call.throttle.push(rpcProgress(call.progressToken, progress, total, message))
  }

  private send(message: object): void {
    this.reportingFailure(() => this.options.transport.send(message))
  }

  private emit(event: ClientToolEvent): void {
    this.reportingFailure(() => this.options.onEvent?.(event))
  }

  /**
   * Keeps a throwing transport or listener from interrupting finish halfway, which would leave a
   * call without its result event.
   */
  private reportingFailure(action: () => void): void {
    try {
      action()
    } catch (error) {
      this.options.onError?.(error)
    }
  }
}
