/*
 * Keeps the memory lines in one query cache entry and supplies the actions that change them.
 * useMemoryLines reads the whole list, both categories at once, and groups it. Each action waits
 * for the service to accept the change and then patches that same entry through changeLines, so a
 * success needs no reload. A refused request goes through `refuse`, whose false tells the caller
 * to keep its editor open or show its row again.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import { telemetry } from '@/core/telemetry'
import { toast } from '@/core/ui'
import { readOnce } from '@/core/user-config'
import {
  addMemoryLine,
  deleteMemoryLine,
  editMemoryLine,
  listMemoryLines,
  type MemoryApiError,
  type MemoryCategory,
  type MemoryLine,
} from './memory-api'
import { groupMemoryLines, memoryErrorText } from './memory-rules'

const memoryLinesQueryKey = ['memory-lines']
/**
 * One shared array, so `lines` keeps its identity while there is no data and the memo below is not
 * recomputed on every render.
 */
const NO_LINES: MemoryLine[] = []

export function useMemoryLines() {
  const {
    data: lines = NO_LINES,
    isLoading,
    error,
    refetch,
  } = useQuery<MemoryLine[], MemoryApiError>({
    ...readOnce,
    staleTime: 0,
    gcTime: 5 * 60_000,
    queryKey: memoryLinesQueryKey,
    queryFn: async ({ signal }) => {
      const { data, error } = await listMemoryLines({ signal })
      // The query reports a failure only if this throws. Object.assign lets the service's code and
      // message override 'unknown', and skips `error` when it is undefined.
      if (!data) throw Object.assign(new Error(), { code: 'unknown' }, error)
      return data.lines ?? NO_LINES
    },
  })
  const grouped = useMemo(() => groupMemoryLines(lines), [lines])
  return { lines, grouped, isLoading, error, refetch }
}

export type MemoryLineActions = ReturnType<typeof useMemoryLineActions>

/** Each action resolves to whether it succeeded, and shows a toast when it did not. */
export function useMemoryLineActions(
  category: MemoryCategory,
  { templateId = null }: { templateId?: string | null } = {},
) {
  const queries = useQueryClient()
  async function changeLines(change: (lines: MemoryLine[]) => MemoryLine[]): Promise<void> {
    // A read that is under way may hold the lines from before the change.
    await queries.cancelQueries({ queryKey: memoryLinesQueryKey })
    // If the list was never loaded, the updater returns undefined and the cache stays unset, so a
    // single line is not taken for the whole list.
    queries.setQueryData<MemoryLine[]>(memoryLinesQueryKey, (lines) => lines && change(lines))
  }
  const log = (name: string, properties?: Record<string, string | undefined>) =>
    telemetry.log({
      name,
      properties: { category, ...(templateId && { template_id: templateId }), ...properties },
    })
  const refuse = (event: string, error: MemoryApiError, properties?: { line_id: string }) => {
    log(event, { ...properties, reason: error.code || 'unknown' })
    toast.error(memoryErrorText(error, category))
    return false
  }

  async function handleAdd(statement: string): Promise<boolean> {
    log('memory_add_requested')
    // Stops before any request, since a template line needs a template. The panel also disables
    // its Add button in this case.
    if (category === 'template' && !templateId) {
      log('memory_add_blocked', { reason: 'scope_missing' })
      return false
    }
    const { data, error } = await addMemoryLine({ category, statement, template_id: templateId })
    if (error) return refuse('memory_add_blocked', error)
    // Drops an entry with the same id first, so a line the service returns again moves to the top
    // and is not listed twice.
    if (data) await changeLines((lines) => [data, ...lines.filter(({ id }) => id !== data.id)])
    log('memory_add_succeeded', { line_id: data?.id })
    return true
  }

  async function handleEdit(line_id: string, statement: string): Promise<boolean> {
    log('memory_edit_requested', { line_id })
    const { status_code, data, error } = await editMemoryLine(line_id, { statement })
    // The cached list is out of date in these cases, so it is read again. This is not awaited, so
    // the toast below appears without delay.
    if (status_code === 409 || status_code === 404)
      void queries.invalidateQueries({ queryKey: memoryLinesQueryKey })
    if (error) return refuse('memory_edit_blocked', error, { line_id })
    // Looks the line up by its old id, because `data` may carry a new one.
    if (data) await changeLines((lines) => lines.map((line) => (line.id === line_id ? data : line)))
    log('memory_edit_succeeded', { line_id, new_line_id: data?.id })
    return true
  }

  async function handleDelete(line_id: string): Promise<boolean> {
    log('memory_delete_requested', { line_id })
    const { status_code, error } = await deleteMemoryLine(line_id)
    // A 404 counts as success: the line is already gone, which is what was asked for.
    if (error && status_code !== 404) return refuse('memory_delete_blocked', error, { line_id })
    await changeLines((lines) => lines.filter(({ id }) => id !== line_id))
    log('memory_delete_succeeded', { line_id })
    return true
  }

  return { handleAdd, handleEdit, handleDelete }
}
