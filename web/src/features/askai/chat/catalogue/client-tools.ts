/*
 * Builds the list of tools the agent can call, joining for each name a description, its schemas
 * and a catalogue entry with a validator and a run function. A call passes from the telemetry
 * wrapper to the entry's run, which for all but the media card loads the note tools and picks one
 * of them. The session id is bound when the list is built, so a list serves one session.
 */
import { isRecord } from '@common/is-record.ts'
import { logAskAiEvent } from '@/core/telemetry'
import { CLIENT_TOOL_ERROR_CODES, type ClientToolContext, type ClientToolDefinition } from '@/features/agent'
import { askAiMediaCardStore, type MediaCard } from '../../media-card-store'
import type * as NoteTools from '../../tools'
import { NOTE_TOOL_SCHEMAS } from '../../tools/schemas'
import * as parse from './arguments'
import { TOOL_DESCRIPTIONS } from './descriptions'
import { MEDIA_CARD_SCHEMAS } from './media-card-schemas'

type ToolName = keyof typeof TOOL_DESCRIPTIONS

/** `args` has passed the tool's `parse`, so it fits whatever the tool declares. */
type Run = (sessionId: string, args: never, context: ClientToolContext) => unknown

interface CatalogueEntry extends Pick<ClientToolDefinition, 'parse' | 'timeoutMs'> {
  /** Shown in the chat while the tool runs. */
  title: string
  /**
   * Left out for tools that suggest, create, save or show something; the type has no false.
   */
  readOnlyHint?: true
  run: Run
}

/** The note tools import the whole editor, so they are loaded on the first call. */
const noteTool =
  (pick: (tools: typeof NoteTools) => Run): Run =>
  async (sessionId, args, context) => {
    // The import at the top of the file is type-only and loads nothing, so this is where the
    // editor code comes in. Later calls get the module already loaded.
    const tools = await import('../../tools')
    // The call may have been cancelled while the module loaded. Without this check the tool would
    // still start.
    context.signal.throwIfAborted()
    return pick(tools)(sessionId, args, context)
  }

/**
 * The key type comes from TOOL_DESCRIPTIONS, so a tool with a description but no entry here, or
 * the reverse, does not compile.
 */
const ASK_AI_CLIENT_TOOLS: Record<ToolName, CatalogueEntry> = {
  read_note: {
    title: 'Reading the note',
    readOnlyHint: true,
    parse: parse.parseReadNoteArgs,
    run: noteTool((tools) => tools.readNote),
  },
  edit_note: {
    title: 'Suggesting changes',
    parse: parse.parseEditNoteArgs,
    run: noteTool((tools) => tools.editNote),
  },
  search_medicine: {
    title: 'Searching medicines',
    readOnlyHint: true,
    parse: parse.parseSearchMedicineArgs,
    run: noteTool((tools) => tools.searchMedicine),
  },
  remove_section: {
    title: 'Suggesting a removal',
    parse: parse.parseRemoveSectionArgs,
    run: noteTool((tools) => tools.removeSection),
  },
  get_patient_context: {
    title: 'Checking the patient',
    readOnlyHint: true,
    parse: parse.parseOptionalObjectArgs,
    run: noteTool((tools) => tools.getPatientContext),
  },
  generate_pdf: {
    title: 'Creating the PDF',
    parse: parse.parseGeneratePdfArgs,
    run: noteTool((tools) => tools.generatePdf),
    timeoutMs: 90_000,
  },
  show_media_card: {
    title: 'Preparing the card',
    parse: parse.parseMediaCardArgs,
    // Needs no note tool, so it skips the lazy import. The result has the shape that the card's
    // outputSchema promises.
    run: (sessionId, card: MediaCard) => {
      askAiMediaCardStore.getState().add(sessionId, card)
      return { shown: true }
    },
  },
  list_saved_templates: {
    title: 'Reading your templates',
    readOnlyHint: true,
    parse: parse.parseOptionalObjectArgs,
    run: noteTool((tools) => tools.listSavedTemplates),
  },
  list_all_templates: {
    title: 'Browsing all templates',
    readOnlyHint: true,
    parse: parse.parseOptionalObjectArgs,
    run: noteTool((tools) => tools.listAllTemplates),
  },
  add_template_to_library: {
    title: 'Saving the template',
    parse: parse.parseTemplateIdArgs,
    run: noteTool((tools) => tools.addTemplateToLibrary),
  },
  create_note_from_template: {
    title: 'Creating the note',
    parse: parse.parseTemplateIdArgs,
    run: noteTool((tools) => tools.createNoteFromTemplate),
  },
  create_blank_note: {
    title: 'Adding a blank note',
    parse: parse.parseOptionalObjectArgs,
    run: noteTool((tools) => tools.createBlankNote),
  },
}

/**
 * Wraps a run so that a call logs one event with its outcome and duration, then returns or throws
 * just what the run did.
 */
function withToolTelemetry(sessionId: string, tool: string, run: Run): ClientToolDefinition['run'] {
  return async (args, context) => {
    const startedAt = Date.now()
    // Only the document id and the number of ops are taken from the arguments, which keeps note
    // text out of the log.
    const { document_id, ops } = isRecord(args) ? args : {}
    // A condition that fails spreads false, which adds no key, so a tool without ops logs no
    // ops_count at all.
    const log = (outcome: object) =>
      logAskAiEvent('tool', sessionId, {
        tool,
        ...(typeof document_id === 'string' && { document_id }),
        ...(Array.isArray(ops) && { ops_count: ops.length }),
        ...outcome,
        duration_ms: Date.now() - startedAt,
      })
    try {
      // The await matters: returning the bare promise would let a rejection slip past the catch,
      // and would log before the work is done.
      const result = await run(sessionId, args as never, context)
      log({ ok: true })
      return result
    } catch (error) {
      // An error may be anything, so its code is used only if it is a string. Others are logged as
      // EXECUTION_FAILED.
      const code = isRecord(error) ? error['code'] : undefined
      log({ ok: false, code: typeof code === 'string' ? code : CLIENT_TOOL_ERROR_CODES.EXECUTION_FAILED })
      // The agent side still needs the failure, so logging must not swallow it.
      throw error
    }
  }
}

/** The tools that the assistant is offered, bound to one scribe session. */
export function clientToolsFor(sessionId: string): ClientToolDefinition[] {
  const schemas = { ...NOTE_TOOL_SCHEMAS, show_media_card: MEDIA_CARD_SCHEMAS }
  return (Object.keys(ASK_AI_CLIENT_TOOLS) as ToolName[]).map((name) => {
    // The rest holds title and readOnlyHint. A field added to CatalogueEntry would end up in
    // annotations too, unless it is picked out here.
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
