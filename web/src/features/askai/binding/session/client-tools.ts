import {
  hashDeclarations,
  toDeclaration,
  type ClientToolDeclaration,
  type ClientToolDefinition,
} from '@/features/agent'
import { logFailure, reportAssistantError, toErrorInfo, type AssistantContext } from '../runtime'

/**
 * Looks up the tool on each call, so a new implementation with the same declaration need not be registered
 * again.
 */
function proxyTool({ getTools }: AssistantContext, declaration: ClientToolDeclaration): ClientToolDefinition {
  const current = () => getTools().find(({ name }) => name === declaration.name)
  return {
    ...declaration,
    get timeoutMs() {
      return current()?.timeoutMs
    },
    parse(raw) {
      const parse = current()?.parse
      return parse ? parse(raw) : raw
    },
    run(args, context) {
      const tool = current()
      if (tool) return tool.run(args, context)
      const error = new Error(`Client tool "${declaration.name}" is no longer registered`)
      throw Object.assign(error, { code: 'unknown_tool' })
    },
  }
}

/** Registers the provider's tools with the agent client, when their declarations have changed. */
export function syncTools(ctx: AssistantContext, tools = ctx.getTools()): void {
  const declarations = tools.map(toDeclaration)
  const hash = declarations.length > 0 ? hashDeclarations(declarations) : undefined
  if (hash === ctx.runtime.clientToolsHash) return
  ctx.runtime.clientToolsHash = hash
  try {
    ctx.sdk.registerClientTools(declarations.map((declaration) => proxyTool(ctx, declaration)))
  } catch (error) {
    logFailure('client tools were not registered', error)
    reportAssistantError(ctx, toErrorInfo('Client tools could not be registered', error))
  }
}
