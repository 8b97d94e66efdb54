import { isRecord } from '@common/is-record.ts'
import { fieldText, identifiedEntriesOf, recordsOf, textsOf } from '@common/outside-data.ts'
import { SerialQueue } from '@common/serial-queue.ts'
import { GENERIC_ERROR } from '@/core/app-constants'
import { keepPageDuring, withAuthRetry } from '@/core/request'
import { useAppStore, type TemplateOption } from '@/core/store'
import { DEFAULT_TEMPLATES, ensureServerListsKnown } from '@/core/user-config'
import { getSDK, type TemplateListEntry } from '@/features/recording/engine'

export type MyTemplateEntry = TemplateOption
export type TemplateResult<T> = { ok: true; data: T } | { ok: false; message: string }

const FAILED = { ok: false, message: GENERIC_ERROR } as const

export const currentLibrary = () => useAppStore.getState().userSelectedTemplatesList
export const hasTemplate = (list: readonly MyTemplateEntry[], id: string) =>
  list.some((entry) => entry.id === id)

type Change = (library: MyTemplateEntry[]) => MyTemplateEntry[]

/** The server's library, as last read or written. Null before, while the store may hold an earlier page's. */
let known: MyTemplateEntry[] | null = null
/** Changes that are on screen, but not on the server yet. */
let unsaved: Change[] = []
const requests = new SerialQueue()

function show(library: MyTemplateEntry[]): void {
  known = library
  const shown = unsaved.reduce((list, change) => change(list), library)
  useAppStore.getState().setUserSelectedTemplatesList(shown)
}

const knownLibrary = () => known ?? currentLibrary()

/** With an empty library, sessions would be created without a template. */
const orDefaults = (library: MyTemplateEntry[]) => (library.length ? library : [...DEFAULT_TEMPLATES])

/** Shows a change that the server makes by itself. */
export const showLibraryChange = (change: Change) => show(orDefaults(change(knownLibrary())))

/** Reads the doctor's template library into the store. */
export const loadMyTemplates = (): Promise<TemplateResult<MyTemplateEntry[]>> =>
  requests.run(async () => {
    const result = await readLibrary()
    if (result.ok) show(result.data)
    return result
  })

async function readLibrary(): Promise<TemplateResult<MyTemplateEntry[]>> {
  const response = await withAuthRetry(
    () => getSDK().sessions.getConfigMyTemplates(),
    'get nalvoscribe config',
  )
  // Without `data` the library is unknown. Saving a template would replace it with an empty one.
  if (!response.ok || !isRecord(response.data)) return FAILED
  return { ok: true, data: orDefaults(identifiedEntriesOf(response.data.my_templates)) }
}

/** Reads every template that the doctor can use, and their names into the store. */
export async function loadAllTemplates(): Promise<TemplateResult<TemplateListEntry[]>> {
  const response = await withAuthRetry(() => getSDK().documents.getAllTemplates(), 'get all templates')
  if (!response.ok) return FAILED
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

/** Shows the change at once and saves it after earlier ones. A failure undoes this change only. */
async function changeLibrary(
  change: Change,
  { label = 'update config', lastId }: { label?: string; lastId?: string } = {},
): Promise<TemplateResult<MyTemplateEntry[]>> {
  if (!(await ensureServerListsKnown())) return FAILED
  unsaved.push(change)
  show(knownLibrary())
  const save = async (): Promise<TemplateResult<MyTemplateEntry[]>> => {
    const saved = await saveChange(change, label, lastId).catch((error: unknown) => {
      console.error('The template library could not be saved:', error)
      return null
    })
    unsaved = unsaved.filter((other) => other !== change)
    show(saved ?? knownLibrary())
    return saved ? { ok: true, data: currentLibrary() } : FAILED
  }
  return keepPageDuring(() => requests.run(save))
}

/** The server takes the whole library, and another computer may have changed it. Null if it was not saved. */
async function saveChange(change: Change, label: string, lastId?: string): Promise<MyTemplateEntry[] | null> {
  const latest = await readLibrary()
  if (!latest.ok) return null
  known = latest.data
  const library = change(known)
  // Possible when another computer removed the others
  if (!library.length) return null
  const my_templates = library.map(({ id }) => id).sort((a, b) => Number(a === lastId) - Number(b === lastId))
  const request = { data: { my_templates }, request_type: 'user' }
  const response = await withAuthRetry(() => getSDK().sessions.updateConfig(request), label)
  return response.ok ? library : null
}
