/*
 * Sets the compact print flag in the store first, then saves it, and puts the old value back if
 * the save fails.
 */
import { useCallback, useState } from 'react'
import { useAppStore } from '@/core/store'
import { toast } from '@/core/ui'
import { savePrintConfig } from './save-print-config'

/**
 * Reads the store at the moment of each call, so a rollback keeps other keys that changed during
 * the save.
 */
function storeCompactFlag(print_compact: boolean): void {
  const { appConfig, setAppConfig } = useAppStore.getState()
  setAppConfig({ ...appConfig, print_compact })
}

/** Switches between the standard and the compact print layout. The store changes at once. */
export function useCompactPrint() {
  const [isSaving, setIsSaving] = useState(false)

  const updateCompactPrint = useCallback(async (print_compact: boolean): Promise<void> => {
    // Must be read before the store changes, or the rollback would restore the new value. An unset
    // flag counts as false.
    const previous = useAppStore.getState().appConfig.print_compact ?? false
    storeCompactFlag(print_compact)
    setIsSaving(true)
    const update = { request_type: 'user', data: { print_compact } } as const
    if (await savePrintConfig(update, 'update config - compact print')) {
      toast.success(print_compact ? 'Compact print layout enabled' : 'Compact print layout disabled')
    } else {
      storeCompactFlag(previous)
      toast.error('Failed to update compact print layout')
    }
    setIsSaving(false)
  }, [])

  return { updateCompactPrint, isSaving }
}
