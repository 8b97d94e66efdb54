/*
 * Holds the tools the client offers, finds them by name, and describes them as plain declarations
 * with one hash for the whole set. Each list is checked in full before it takes the place of the
 * one before. The hash is computed when first asked for and kept until the next registration.
 */
import { hashJson } from '@common/canonical-json.ts'
import { isRecord } from '@common/is-record.ts'
import { CLIENT_TOOL_NAME_PATTERN, type ClientToolDeclaration, type ClientToolDefinition } from './types'

export const hashDeclarations = (declarations: ClientToolDeclaration[]): string => hashJson(declarations)

/**
 * Picks fields by name, so `run` and `parse` stay out of what is declared and hashed. Optional
 * fields are left out when not set, rather than added as undefined.
 */
export const toDeclaration = (tool: ClientToolDeclaration): ClientToolDeclaration => ({
  name: tool.name,
  description: tool.description,
  inputSchema: tool.inputSchema,
  ...(tool.outputSchema && { outputSchema: tool.outputSchema }),
  ...(tool.annotations && { annotations: tool.annotations }),
})

function validate(definition: unknown): void {
  if (!isRecord(definition)) throw new Error('Client tool definition must be an object')
  const { name, description, inputSchema, run } = definition
  // The name is checked first because the later messages quote it.
  if (typeof name !== 'string' || !CLIENT_TOOL_NAME_PATTERN.test(name))
    throw new Error(`Client tool name "${String(name)}" must match ${String(CLIENT_TOOL_NAME_PATTERN)}`)
  if (typeof description !== 'string' || !description.trim())
    throw new Error(`Client tool "${name}" needs a description`)
  if (!isRecord(inputSchema)) throw new Error(`Client tool "${name}" needs an inputSchema object`)
  if (typeof run !== 'function') throw new Error(`Client tool "${name}" needs a run function`)
}

export class ClientToolRegistry {
  private tools = new Map<string, ClientToolDefinition>()
  private cachedHash?: string

  /** Replaces all tools. When one definition is invalid, nothing changes. */
  register(definitions: readonly ClientToolDefinition[]): void {
    // Filled apart from `this.tools`, so a throw in the loop leaves the current tools in use.
    const tools = new Map<string, ClientToolDefinition>()
    for (const definition of definitions) {
      validate(definition)
      if (tools.has(definition.name)) throw new Error(`Client tool "${definition.name}" is registered twice`)
      tools.set(definition.name, definition)
    }
    this.tools = tools
    this.cachedHash = undefined
  }

  get(name: string): ClientToolDefinition | undefined {
    return this.tools.get(name)
  }

  size(): number {
    return this.tools.size
  }

  declarations(): ClientToolDeclaration[] {
    // Sorted by name, so registering the same tools in another order gives the same hash.
    return Array.from(this.tools.values(), toDeclaration).sort((a, b) => a.name.localeCompare(b.name))
  }

  hash(): string {
    return (this.cachedHash ??= hashDeclarations(this.declarations()))
  }
}
