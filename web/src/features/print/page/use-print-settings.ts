import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { withAuthRetry } from '@/core/request'
import { toast } from '@/core/ui'
import { readOnce, type UserConfig } from '@/core/user-config'
import { getSDK } from '@/features/recording/engine'
import {
  DEFAULT_PRINT_LAYOUT,
  isSameLayout,
  type ImageSide,
  type PrintLayoutState,
  type SimpleLayout,
} from '../layout/state'
import { parsePrintLayout, serializePrintLayout } from '../layout/stored-layout'
import { savePrintConfig } from '../save-print-config'

export type Change<T> = (current: T) => T
export type PrintSettings = ReturnType<typeof usePrintSettings>

async function loadLayout(): Promise<PrintLayoutState> {
  const response = await withAuthRetry(() => getSDK().sessions.getConfig(), 'get config - print settings')
  if (response.status_code >= 400 || !response.data) throw new Error(response.message)
  const { header, footer } = response.data as UserConfig
  return header || footer ? parsePrintLayout(header, footer) : DEFAULT_PRINT_LAYOUT
}

/** Loads the layout from the service, not the store: the page has its own window, whose store starts empty. */
export function usePrintSettings() {
  const load = useQuery({ ...readOnce, gcTime: 0, queryKey: ['print-layout'], queryFn: loadLayout })
  const loaded = load.data ?? DEFAULT_PRINT_LAYOUT
  const [edited, setEdited] = useState<PrintLayoutState | null>(null)
  const [saved, setSaved] = useState<PrintLayoutState | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  const state = edited ?? loaded

  const edit = <Key extends keyof PrintLayoutState>(key: Key, change: Change<PrintLayoutState[Key]>) =>
    setEdited((previous) => {
      const current = previous ?? loaded
      return { ...current, [key]: change(current[key]) }
    })

  async function saveConfig(): Promise<boolean> {
    // The defaults must never replace a letterhead that could not be read.
    if (!load.data) return false
    setIsSaving(true)
    const ok = await saveLayout(state)
    if (ok) setSaved(state)
    setIsSaving(false)
    return ok
  }

  return {
    state,
    isLoading: load.isFetching,
    loadFailed: load.isError,
    isSaving,
    isDirty: !isSameLayout(state, saved ?? loaded),
    reload: () => void load.refetch(),
    setEnabled: (enabled: boolean) => edit('enabled', () => enabled),
    setActiveTab: (tab: PrintLayoutState['activeTab']) => edit('activeTab', () => tab),
    setHeader: (change: Change<ImageSide>) => edit('header', change),
    setFooter: (change: Change<ImageSide>) => edit('footer', change),
    setSimpleLayout: (change: Change<SimpleLayout>) => edit('simpleLayout', change),
    saveConfig,
  }
}

async function saveLayout(state: PrintLayoutState): Promise<boolean> {
  const update = await serializePrintLayout(state).catch(() => null)
  if (!update) {
    toast.error('Could not read existing image. Use Change to re-upload.')
    return false
  }
  const ok = await savePrintConfig(update, 'update config - print settings')
  if (ok) toast.success('Print settings saved')
  else toast.error('Failed to save print settings')
  return ok
}
