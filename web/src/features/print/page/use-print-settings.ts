import { useQuery } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { keepPageDuring, withAuthRetry } from '@/core/request'
import { toast } from '@/core/ui'
import { readOnce, type UserConfig } from '@/core/user-config'
import { getSDK } from '@/features/recording/engine'
import {
  DEFAULT_PRINT_LAYOUT,
  isSameLayout,
  withEdits,
  withUnstored,
  type ImageSide,
  type LayoutEdits,
  type PrintLayoutState,
  type SimpleLayout,
} from '../layout/state'
import { parsePrintLayout, serializePrintLayout } from '../layout/stored-layout'
import { resetCacheBuster } from '../cache-buster'
import { onPrintConfigUpdated } from '../print-config-notice'
import { savePrintConfig } from '../save-print-config'

export type Change<T> = (current: T) => T
export type PrintSettings = ReturnType<typeof usePrintSettings>

async function loadLayout(): Promise<PrintLayoutState> {
  const response = await withAuthRetry(() => getSDK().sessions.getConfig(), 'get config - print settings')
  if (!response.ok || !response.data) throw new Error(response.message)
  const { header, footer } = response.data as UserConfig
  // Another computer may have replaced an image, which keeps its URL.
  resetCacheBuster()
  return header || footer ? parsePrintLayout(header, footer) : DEFAULT_PRINT_LAYOUT
}

/** Loads the layout from the service, not the store: the page has its own window, whose store starts empty. */
export function usePrintSettings() {
  const load = useQuery({ ...readOnce, gcTime: 0, queryKey: ['print-layout'], queryFn: loadLayout })
  const loaded = load.data ?? DEFAULT_PRINT_LAYOUT
  const [edits, setEdits] = useState<LayoutEdits | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  const state = edits?.after ?? loaded
  const isDirty = edits !== null && !isSameLayout(edits.before, edits.after)

  const edit = <Key extends keyof PrintLayoutState>(key: Key, change: Change<PrintLayoutState[Key]>) =>
    setEdits((current) => {
      const { before, after } = current ?? { before: loaded, after: loaded }
      return { before, after: { ...after, [key]: change(after[key]) } }
    })

  // Shows what another window has saved, unless the doctor is editing here: saving combines the two.
  const { refetch } = load
  useEffect(() => {
    async function showLatest() {
      if (!(await refetch()).isSuccess) return
      setEdits((current) => (current && isSameLayout(current.before, current.after) ? null : current))
    }
    return onPrintConfigUpdated((isOwn) => {
      if (!isOwn && !isDirty) void showLatest()
    })
  }, [isDirty, refetch])

  async function saveConfig(): Promise<boolean> {
    // The defaults must never replace a letterhead that could not be read.
    if (!edits || !load.data) return false
    setIsSaving(true)
    // The window may be closed during the upload.
    const saved = await keepPageDuring(() => saveLayout(edits))
    // What was edited during the save stays an edit.
    if (saved)
      setEdits((current) => ({
        before: saved,
        after: withEdits(saved, { before: edits.after, after: current?.after ?? edits.after }),
      }))
    setIsSaving(false)
    return saved !== null
  }

  return {
    state,
    isLoading: load.isLoading,
    loadFailed: load.isLoadingError,
    isSaving,
    isDirty,
    reload: () => void refetch(),
    setEnabled: (enabled: boolean) => edit('enabled', () => enabled),
    setActiveTab: (tab: PrintLayoutState['activeTab']) => edit('activeTab', () => tab),
    setHeader: (change: Change<ImageSide>) => edit('header', change),
    setFooter: (change: Change<ImageSide>) => edit('footer', change),
    setSimpleLayout: (change: Change<SimpleLayout>) => edit('simpleLayout', change),
    saveConfig,
  }
}

/** The saved layout, or null after a failure. */
async function saveLayout(edits: LayoutEdits): Promise<PrintLayoutState | null> {
  const latest = await loadLayout().catch(() => null)
  if (!latest) {
    toast.error('Failed to save print settings')
    return null
  }
  const layout = withEdits(withUnstored(latest, edits.before), edits)
  const update = await serializePrintLayout(layout).catch(() => null)
  if (!update) {
    toast.error('Could not read existing image. Use Change to re-upload.')
    return null
  }
  const ok = await savePrintConfig(update, 'update config - print settings')
  if (ok) toast.success('Print settings saved')
  else toast.error('Failed to save print settings')
  return ok ? layout : null
}
