/*
 * Recognises the incoming messages that start or cancel a tool call, and builds the outgoing
 * replies and progress notifications. The two guards accept unknown input and return false for a
 * message of another method or form, so a caller can try them in turn. The builders only make
 * objects; sending them is up to the caller.
 */
import { isRecord } from '@common/is-record.ts'
import type { CallToolResult, RequestId } from './types'

export const MCP_METHODS = {
  TOOLS_CALL: 'tools/call',
  CANCELLED: 'notifications/cancelled',
  PROGRESS: 'notifications/progress',
} as const

export const JSON_RPC_ERRORS = {
  METHOD_NOT_FOUND: -32601,
  INVALID_PARAMS: -32602,
  CANCELLED: -32800,
} as const

export interface ToolsCallRequest {
  id: RequestId
  params: {
    name: string
    arguments?: Record<string, unknown>
    _meta?: { progressToken?: RequestId; message_id?: string }
  }
}

/**
 * Tested by type because 0 is a valid id.
 */
const isRequestId = (id: unknown) => typeof id === 'string' || typeof id === 'number'

const paramsOf = (message: unknown, method: string) =>
  isRecord(message) && message['method'] === method && isRecord(message['params']) ? message['params'] : null

export function isToolsCallRequest(message: unknown): message is ToolsCallRequest {
  // Params are found only on an object, so once the name is known to be text, the cast below can
  // read `id`.
  const params = paramsOf(message, MCP_METHODS.TOOLS_CALL)
  return (
    typeof params?.['name'] === 'string' &&
    (params['arguments'] === undefined || isRecord(params['arguments'])) &&
    isRequestId((message as ToolsCallRequest).id)
  )
}

export const isCancelledNotification = (message: unknown): message is { params: { requestId: RequestId } } =>
  isRequestId(paramsOf(message, MCP_METHODS.CANCELLED)?.['requestId'])

/**
 * JSON leaves out `total` and `message` when they are undefined.
 */
export const rpcProgress = (
  progressToken: RequestId,
  progress: number,
  total?: number,
  message?: string,
) => ({
  jsonrpc: '2.0',
  method: MCP_METHODS.PROGRESS,
  params: { progressToken, progress, total, message },
})

export const rpcResult = (id: RequestId, result: CallToolResult) => ({ jsonrpc: '2.0', id, result })

export const rpcError = (id: RequestId, code: number, message: string, data?: unknown) => ({
  jsonrpc: '2.0',
  id,
  error: { code, message, data },
})
