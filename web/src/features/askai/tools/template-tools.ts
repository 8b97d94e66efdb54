/*
 * Lets the agent list templates, look one up by id and add one to the doctor's library. Names come
 * from the store where it has them and from a request otherwise. A failed request is kept apart
 * from an empty or missing result all the way, so the agent is not led to say that a template does
 * not exist when it could not be loaded.
 */
import { GENERIC_ERROR } from '@/core/app-constants'
import { useAppStore } from '@/core/store'
import { logAskAiEvent } from '@/core/telemetry'
import { ensureServerListsKnown } from '@/core/user-config'
import {
  addToMyTemplates,
  loadAllTemplates,
  loadMyTemplates,
  type MyTemplateEntry,
  type TemplateResult,
} from '@/features/templates'
import { NoteToolError } from '../suggestions'
import { blockedBy, blockToolCall } from './block-tool-call'

export interface TemplateIdInput {
  template_id: string
}

const DESCRIPTION_LENGTH = 200
const UNTITLED = 'Untitled template'

/**
 * The store is read on each call, so a template saved a moment ago already counts.
 */
const library = () => useAppStore.getState().userSelectedTemplatesList
const isSaved = (id: string) => library().some((entry) => entry.id === id)

function knownTitleOf(id: string): string | undefined {
  // Ids come from the agent, so only own keys count. Otherwise "constructor" would find an
  // inherited function instead of a title.
  const { templateNameById } = useAppStore.getState()
  return Object.hasOwn(templateNameById, id) ? templateNameById[id] : undefined
}

const withCurrentName = ({ id, name }: MyTemplateEntry) => ({ id, name: knownTitleOf(id) || name })

const templatesUnavailableError = () =>
  new NoteToolError(
    'templates_unavailable',
    'The templates could not be loaded. Tell the doctor and offer to try again; never say a template does not exist.',
  )

/** Undefined when the request failed. */
async function loaded<T>(request: Promise<TemplateResult<T>>): Promise<T | undefined> {
  // A rejected request and a result that is not ok both give undefined, while an empty list is
  // still returned as a list.
  const result = await request.catch(() => undefined)
  return result?.ok ? result.data : undefined
}

/**
 * Looks in the saved library first, then among the known titles, and sends a request only when
 * both miss. Not found is reported only after a successful load.
 */
export async function resolveTemplate(id: string): Promise<{ id: string; name: string }> {
  const saved = library().find((entry) => entry.id === id)
  if (saved) return withCurrentName(saved)
  const title = knownTitleOf(id)
  if (title) return { id, name: title }

  const templates = await loaded(loadAllTemplates())
  if (!templates) throw templatesUnavailableError()
  const template = templates.find((entry) => entry.id === id)
  if (template) return { id, name: template.title || UNTITLED }
  const message = 'No template has this id. Use an id from list_saved_templates or list_all_templates.'
  throw new NoteToolError('template_not_found', message)
}

export async function listSavedTemplates(sessionId: string) {
  logAskAiEvent('list_saved_templates_requested', sessionId)
  // An empty library may just not be loaded yet, so only a list with entries is used without
  // asking the server.
  const templates = library().length ? library() : await loaded(loadMyTemplates())
  if (!templates) blockToolCall('list_saved_templates', sessionId, 'api_failed', templatesUnavailableError())
  return { templates: templates.map(withCurrentName) }
}

export async function listAllTemplates(sessionId: string) {
  logAskAiEvent('list_all_templates_requested', sessionId)
  const templates = await loaded(loadAllTemplates())
  if (!templates) blockToolCall('list_all_templates', sessionId, 'api_failed', templatesUnavailableError())
  // Entries without an id are left out, since the agent could not refer to them in another call.
  return {
    templates: templates
      .filter(({ id }) => id)
      .map(({ id, title, desc }) => ({
        id,
        name: title || UNTITLED,
        description: (desc || '').slice(0, DESCRIPTION_LENGTH),
        saved: isSaved(id),
      })),
  }
}

export async function addTemplateToLibrary(sessionId: string, { template_id }: TemplateIdInput) {
  const fail = (message: string) =>
    blockToolCall('add_template', sessionId, 'save_failed', new NoteToolError('save_failed', message))
  logAskAiEvent('add_template_requested', sessionId, { template_id })
  // Until then the store may hold only a part of the library
  if (!(await ensureServerListsKnown())) fail(GENERIC_ERROR)
  // The id is resolved before the check for a saved one, so both outcomes can return the
  // template's name and an unknown id never reaches the save.
  const template = await resolveTemplate(template_id).catch(blockedBy('add_template', sessionId))
  if (isSaved(template_id)) return { saved: true, already_saved: true, template }

  const result = await addToMyTemplates(template)
  if (!result.ok) fail(result.message)
  logAskAiEvent('add_template_saved', sessionId, { template_id })
  return { saved: true, already_saved: false, template }
}
