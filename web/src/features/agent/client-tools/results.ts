import { isRecord } from '@common/is-record.ts'
import { CLIENT_TOOL_ERROR_CODES, CLIENT_TOOLS_MAX_RESULT_BYTES, type CallToolResult } from './types'

const textContent = (text: string): CallToolResult['content'] => [{ type: 'text', text }]

const plainText = (value: unknown) => String(value)

export const errorResult = (code: string, text: string, data?: object): CallToolResult => ({
  isError: true,
  content: textContent(text),
  structuredContent: { code, message: text, ...data },
})

export function toCallToolResult(value: unknown): CallToolResult {
  if (value === undefined) return { content: textContent('') }
  if (!isRecord(value)) return { content: textContent(plainText(value)) }
  if (Array.isArray(value['content'])) return value as unknown as CallToolResult
  return { content: textContent(JSON.stringify(value)), structuredContent: value }
}

function failureText(error: unknown): string {
  if (error instanceof Error) return error.message
  if (typeof error === 'string') return error
  try {
    return JSON.stringify(error) ?? String(error)
  } catch {
    return String(error)
  }
}

export function toErrorResult(error: unknown, fallbackCode: string): CallToolResult {
  const { code, data } = isRecord(error) ? error : {}
  return errorResult(
    typeof code === 'string' ? code : fallbackCode,
    failureText(error),
    isRecord(data) ? data : undefined,
  )
}

const bytesOf = (result: CallToolResult) => new TextEncoder().encode(JSON.stringify(result)).length

/** Whether a tool can return this object, which is sent twice: as text and as data. */
export const fitsInResult = (value: object) =>
  bytesOf(toCallToolResult(value)) <= CLIENT_TOOLS_MAX_RESULT_BYTES

/**
 * The result, or an error result instead when it is too large or not serialisable as JSON. A failure may be large: it
 * says what the agent must know to go on, such as a changed note's sections.
 */
export function enforceSize(result: CallToolResult, maxBytes: number): CallToolResult {
  try {
    if (bytesOf(result) <= maxBytes || result.isError) return result
  } catch (error) {
    return errorResult(CLIENT_TOOL_ERROR_CODES.EXECUTION_FAILED, failureText(error))
  }
  return errorResult(
    CLIENT_TOOL_ERROR_CODES.RESULT_TOO_LARGE,
    `Result exceeds ${maxBytes} bytes; ask for less data`,
  )
}
