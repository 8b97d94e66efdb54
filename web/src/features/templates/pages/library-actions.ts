/*
 * Puts a template into the doctor's library, takes it out, or deletes it for good, and reports the
 * outcome in a toast. Each change is awaited first, and the default output templates in the store
 * follow only once it has succeeded, so a failure leaves them as they were. The default must stay
 * inside the library: when it goes, the first remaining entry takes its place and the toast names
 * it.
 */
import type { QueryClient } from '@tanstack/react-query'
import { GENERIC_ERROR } from '@/core/app-constants'
import { withAuthRetry } from '@/core/request'
import { useAppStore, type NamedOption } from '@/core/store'
import { toast } from '@/core/ui'
import { readServerLists } from '@/core/user-config'
import { getSDK, type TemplateListEntry } from '@/features/recording/engine'
import {
  addToMyTemplates,
  currentLibrary,
  hasTemplate,
  loadMyTemplates,
  showLibraryChange,
  updateMyTemplates,
  type MyTemplateEntry,
} from '../template-config'
import { refreshTemplates } from '../use-all-templates'

/**
 * Reads the store at the moment of the call, so calls before and after an await can be compared.
 */
const defaultOutput = () => useAppStore.getState().userLevelPreferences.output_format_template[0]
const newDefault = ({ name }: NamedOption) => ({ description: `New sessions now use “${name}”.` })

const libraryWithout = (id: string) => currentLibrary().filter((entry) => entry.id !== id)

/**
 * The direction comes from the library as it is now, not from what the switch showed when it was
 * clicked.
 */
export async function toggleLibraryMembership({ id, title }: TemplateListEntry): Promise<void> {
  if (!id) return
  if (!hasTemplate(currentLibrary(), id)) {
    const added = await addToMyTemplates({ id, name: title || '' })
    if (!added.ok) return toast.error(added.message)
    const before = defaultOutput()
    // If it is the saved default output, another template has stood in for it.
    await readServerLists()
    // Example: “Clinical Notes” is the saved default but was out of the library, so “SOAP Note”
    // stood in. Adding it back changes the id, and the toast names “Clinical Notes”.
    const now = defaultOutput()
    toast.success('Template added to My Library', now && now.id !== before?.id ? newDefault(now) : {})
    return
  }
  // The template is known to be in the library here, so a length of one means that it is the last
  // entry.
  if (currentLibrary().length === 1)
    return toast.error('At least one template must be in your library. Add another before removing this one.')
  const removed = await updateMyTemplates(libraryWithout(id))
  if (!removed.ok) return toast.error(removed.message)
  toast.success('Template removed from My Library.', removeFromDefaultOutputs(id, removed.data))
}

export async function confirmDeleteTemplate({ id }: TemplateListEntry, queries: QueryClient): Promise<void> {
  if (!id) return
  const response = await withAuthRetry(() => getSDK().documents.deleteTemplate(id), 'delete template')
  if (!response.ok) return toast.error(GENERIC_ERROR)
  // A new template comes first on screen only. The default is chosen in the server's order, as at the next start
  await loadMyTemplates()
  // Must run before `currentLibrary()` is read below, so that the deleted template is filtered out
  // before a new default is chosen.
  showLibraryChange((library) => library.filter((entry) => entry.id !== id))
  toast.success(
    response.msg || 'Template deleted successfully',
    removeFromDefaultOutputs(id, currentLibrary()),
  )
  await refreshTemplates(queries, (list) => list.filter((entry) => entry.id !== id))
}

/**
 * Keeps the default output templates inside the library. Only the store's copy changes. Returns what to add to the
 * message.
 */
function removeFromDefaultOutputs(id: string, library: MyTemplateEntry[]): { description?: string } {
  const { userLevelPreferences, setUserLevelPreferences } = useAppStore.getState()
  // With outputs [A] and library [B, C], removing A gives [B] and a message about B. With outputs
  // [A, C], it leaves [C] and no message.
  const kept = userLevelPreferences.output_format_template.filter((entry) => entry.id !== id)
  setUserLevelPreferences({
    ...userLevelPreferences,
    output_format_template: kept.length ? kept : library.slice(0, 1),
  })
  // An empty library leaves no default at all, and then there is nothing to name either.
  return kept.length || !library[0] ? {} : newDefault(library[0])
}
