/*
 * Turns the encoded outputs of a status response into plain values. The response decoder passes
 * the main output and three template groups through the list decoder, which decodes entry by entry
 * according to type; a group that is missing or not an array becomes an empty list.
 */
import { base64ToText } from '@common/base64.ts'

export type OutputValueType = 'json' | 'transcript' | 'markdown'

interface OutputValue {
  type?: OutputValueType | (string & {})
  value?: unknown
}

/** Decodes the Base64 values of a status response. Other fields are unchanged. */
export function decodeStatusResponse(body: unknown): unknown {
  const data = (body as { data?: { output?: unknown; template_results?: Record<string, unknown> } } | null)
    ?.data
  if (!data) return body
  const results = data.template_results
  return {
    ...(body as object),
    data: {
      ...data,
      output: decodeOutputValues(data.output),
      template_results: {
        ...results,
        integration: decodeOutputValues(results?.['integration']),
        custom: decodeOutputValues(results?.['custom']),
        transcript: decodeOutputValues(results?.['transcript']),
      },
    },
  }
}

export function decodeOutputValues(values: unknown): OutputValue[] {
  if (!Array.isArray(values)) return []
  return (values as OutputValue[]).map((entry) => ({ ...entry, value: decodeValue(entry) }))
}

/**
 * A type of 'json', an unknown type or none is tried as JSON: "eyJhIjoxfQ==" becomes the object
 * {"a":1}. Text that doesn't parse is returned as it is, so one bad entry can't fail the whole
 * response.
 */
function decodeValue({ type, value }: OutputValue): unknown {
  if (typeof value !== 'string') return value ?? null
  if (!value.trim()) return null
  const text = fromBase64(value)
  if (type === 'transcript' || type === 'markdown') return text
  try {
    return JSON.parse(text) as unknown
  } catch {
    return text
  }
}

function fromBase64(value: string): string {
  try {
    return base64ToText(value)
  } catch (error) {
    console.error('Error decoding base64 string:', error)
    return ''
  }
}
