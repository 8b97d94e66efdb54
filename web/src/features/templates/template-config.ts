import { isRecord } from '@common/is-record.ts'
import { fieldText, identifiedEntriesOf, recordsOf, textsOf } from '@common/outside-data.ts'
import { SerialQueue } from '@common/serial-queue.ts'
import { GENERIC_ERROR } from '@/core/app-constants'
import { withAuthRetry } from '@/core/request'
import { useAppStore, type TemplateOption } from '@/core/store'
import { ensureServerListsKnown } from '@/core/user-config'
import { getSDK, type TemplateListEntry } from '@/features/recording/engine'

export type MyTemplateEntry = TemplateOption
export type TemplateResult<T> = { ok: true; data: T } | { ok: false; message: string }

const FAILED = { ok: false, message: GENERIC_ERROR } as const

export const currentLibrary = () => useAppStore.getState().userSelectedTemplatesList
export const hasTemplate = (list: readonly MyTemplateEntry[], id: string) =>
  list.some((entry) => entry.id === id)
const setLibrary = (list: MyTemplateEntry[]) => useAppStore.getState().setUserSelectedTemplatesList(list)

/** Reads the doctor's template library into the store. */
export async function loadMyTemplates(): Promise<TemplateResult<MyTemplateEntry[]>> {
  const response = await withAuthRetry(
    () => getSDK().sessions.getConfigMyTemplates(),
    'get nalvoscribe config',
  )
  // Without `data` the library is unknown. Saving a template would replace it with an empty one.
  if (response.status_code >= 400 || !isRecord(response.data)) return FAILED
  const data = identifiedEntriesOf(response.data.my_templates)
  setLibrary(data)
  return { ok: true, data }
}

/** Reads every template that the doctor can use, and their names into the store. */
export async function loadAllTemplates(): Promise<TemplateResult<TemplateListEntry[]>> {
  const response = await withAuthRetry(() => getSDK().documents.getAllTemplates(), 'get all templates')
  if (response.status_code >= 400) return FAILED
  if (!Array.isArray(response.items)) return FAILED
  const data = recordsOf(response.items)
    .map((template) => ({
      ...template,
      id: fieldText(template['id']),
      title: fieldText(template['title']),
      desc: fieldText(template['desc']),
      section_ids: textsOf(template['section_ids']),
      default: template['default'] === true,
    }))
    .filter(({ id }) => id)
  const names = data.map(({ id, title }) => [id, title] as const)
  useAppStore.getState().setTemplateNameById(Object.fromEntries(names))
  return { ok: true, data }
}

/**
 * Saves a changed library. Only its difference from the store's library is applied, because the store may hold an
 * incomplete list until the server's has been read.
 */
export function updateMyTemplates(list: MyTemplateEntry[]): Promise<TemplateResult<MyTemplateEntry[]>> {
  const before = currentLibrary()
  const added = list.filter(({ id }) => !hasTemplate(before, id))
  const removed = before.filter(({ id }) => !hasTemplate(list, id))
  return changeLibrary((library) => [
    ...library.filter(({ id }) => !hasTemplate(removed, id)),
    ...added.filter(({ id }) => !hasTemplate(library, id)),
  ])
}

export const addToMyTemplates = ({ id, name }: MyTemplateEntry) =>
  updateMyTemplates([...currentLibrary(), { id, name }])

/** A new template comes first on screen and last on the server. */
export const addCreatedTemplateToLibrary = (id: string, name: string) =>
  changeLibrary((library) => [{ id, name }, ...library.filter((entry) => entry.id !== id)], {
    label: 'add new created template to list',
    lastId: id,
  })

const writes = new SerialQueue()
/** Changes are numbered, since a write saves every change that the store held when it was sent. */
let latestChange = 0
let latestSavedChange = 0

/** Shows the change at once and saves it after earlier ones. A failure undoes this change only. */
async function changeLibrary(
  change: (library: MyTemplateEntry[]) => MyTemplateEntry[],
  { label = 'update config', lastId }: { label?: string; lastId?: string } = {},
): Promise<TemplateResult<MyTemplateEntry[]>> {
  if (!(await ensureServerListsKnown())) return FAILED
  const before = currentLibrary()
  const after = change(before)
  setLibrary(after)
  const number = ++latestChange

  return writes.run(async () => {
    if (number <= latestSavedChange || (await sendLibrary(label, lastId)))
      return { ok: true, data: currentLibrary() }
    setLibrary(withoutChange(currentLibrary(), before, after))
    return FAILED
  })
}

async function sendLibrary(label: string, lastId?: string): Promise<boolean> {
  const carriedChange = latestChange
  const my_templates = currentLibrary()
    .map(({ id }) => id)
    .sort((a, b) => Number(a === lastId) - Number(b === lastId))
  // Possible when an earlier addition was rolled back.
  if (!my_templates.length) return false
  try {
    const request = { data: { my_templates }, request_type: 'user' }
    const response = await withAuthRetry(() => getSDK().sessions.updateConfig(request), label)
    if (response.status_code >= 400) return false
  } catch (error) {
    console.error('The template library could not be saved:', error)
    return false
  }
  latestSavedChange = carriedChange
  return true
}

function withoutChange(library: MyTemplateEntry[], before: MyTemplateEntry[], after: MyTemplateEntry[]) {
  const result = library.filter(({ id }) => hasTemplate(before, id) || !hasTemplate(after, id))
  for (const [index, entry] of before.entries())
    if (!hasTemplate(after, entry.id) && !hasTemplate(result, entry.id)) result.splice(index, 0, entry)
  return result
}
