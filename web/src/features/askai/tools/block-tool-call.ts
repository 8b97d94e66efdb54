import { logAskAiEvent } from '@/core/telemetry'
import { NoteToolError } from '../suggestions'

/** Logs a refusal and throws it. */
export function blockToolCall(tool: string, sessionId: string, reason: string, error: NoteToolError): never {
  logAskAiEvent(`${tool}_blocked`, sessionId, { reason, error_code: error.code, ...error.data })
  throw error
}

/** For `catch`: a refusal is logged with its own code as the reason. */
export const blockedBy =
  (tool: string, sessionId: string) =>
  (error: unknown): never => {
    if (error instanceof NoteToolError) blockToolCall(tool, sessionId, error.code, error)
    throw error
  }
