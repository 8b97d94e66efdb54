import { isRecord } from '@common/is-record.ts'
import { logAskAiEvent } from '@/core/telemetry'
import { CLIENT_TOOL_ERROR_CODES, type ClientToolContext, type ClientToolDefinition } from '@/features/agent'
import { askAiMediaCardStore, type MediaCard } from '../../media-card-store'
import * as parse from './arguments'
import { TOOL_DESCRIPTIONS } from './descriptions'
import { MEDIA_CARD_SCHEMAS } from './media-card-schemas'

type ToolName = 'show_media_card'

/** `args` has passed the tool's `parse`, so it fits whatever the tool declares. */
type Run = (sessionId: string, args: never, context: ClientToolContext) => unknown

interface CatalogueEntry extends Pick<ClientToolDefinition, 'parse' | 'timeoutMs'> {
  /** Shown in the chat while the tool runs. */
  title: string
  readOnlyHint?: true
  run: Run
}

const ASK_AI_CLIENT_TOOLS: Record<ToolName, CatalogueEntry> = {
  show_media_card: {
    title: 'Preparing the card',
    parse: parse.parseMediaCardArgs,
    run: (sessionId, card: MediaCard) => {
      askAiMediaCardStore.getState().add(sessionId, card)
      return { shown: true }
    },
  },
}

function withToolTelemetry(sessionId: string, tool: string, run: Run): ClientToolDefinition['run'] {
  return async (args, context) => {
    const startedAt = Date.now()
    const { document_id, ops } = isRecord(args) ? args : {}
    const log = (outcome: object) =>
      logAskAiEvent('tool', sessionId, {
        tool,
        ...(typeof document_id === 'string' && { document_id }),
        ...(Array.isArray(ops) && { ops_count: ops.length }),
        ...outcome,
        duration_ms: Date.now() - startedAt,
      })
    try {
      const result = await run(sessionId, args as never, context)
      log({ ok: true })
      return result
    } catch (error) {
      const code = isRecord(error) ? error['code'] : undefined
      log({ ok: false, code: typeof code === 'string' ? code : CLIENT_TOOL_ERROR_CODES.EXECUTION_FAILED })
      throw error
    }
  }
}

/** The tools that the assistant is offered, bound to one scribe session. */
export function clientToolsFor(sessionId: string): ClientToolDefinition[] {
  const schemas = { show_media_card: MEDIA_CARD_SCHEMAS }
  return (Object.keys(ASK_AI_CLIENT_TOOLS) as ToolName[]).map((name) => {
    const { parse, run, timeoutMs, ...annotations } = ASK_AI_CLIENT_TOOLS[name]
    const description = TOOL_DESCRIPTIONS[name]
    return {
      name,
      description,
      ...schemas[name],
      annotations,
      parse,
      timeoutMs,
      run: withToolTelemetry(sessionId, name, run),
    }
  })
}
