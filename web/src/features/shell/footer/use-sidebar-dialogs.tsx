/*
 * Holds the open state of both dialogs and returns functions to open them, with the elements for
 * the caller to render. Settings can also start open from a pending key in session storage.
 */
import { useEffect, useState } from 'react'
import { useSearchParams } from 'react-router'
import { getStorage, useSystem } from '@/core/platform'
import { openSupportChatWhenReady, useAiMemoryEnabled } from '@/core/startup'
import { onDemand } from '@/core/ui'
import { PENDING_MODAL_KEY } from '../pending-modal'

/**
 * The dynamic import lets the dialog's code load apart from the sidebar's.
 */
const SettingsDialog = onDemand(async () => (await import('@/features/settings')).SettingsDialog)
const MemoryDialog = onDemand(async () => (await import('@/features/templates/memory')).MemoryDialog)

const SETTINGS_MODAL = 'user-defaults'

/** The settings and memory dialogs. The host's menu and "?modal=user-defaults" open the settings too. */
export function useSidebarDialogs() {
  const system = useSystem()
  const isMemoryEnabled = useAiMemoryEnabled()
  const [search, setSearch] = useSearchParams()
  const [isSettingsOpen, setIsSettingsOpen] = useState(
    () => getStorage().session.get(PENDING_MODAL_KEY) === SETTINGS_MODAL,
  )
  /** Null until it is first opened. */
  const [isMemoryOpen, setIsMemoryOpen] = useState<boolean | null>(null)

  // The effect hands back what the subscription returns, so that must be its unsubscribe function.
  useEffect(() => system.onOpenUserDefaults(() => setIsSettingsOpen(true)), [system])

  const modal = search.get('modal')
  // Setting state while rendering is allowed here because the isSettingsOpen test stops it from
  // looping.
  if (modal === SETTINGS_MODAL && !isSettingsOpen) setIsSettingsOpen(true)
  useEffect(() => {
    if (modal === null) return
    if (modal === 'crisp-chat') openSupportChatWhenReady()
    // Removes the parameter once it has been used, or closing the settings would open them again.
    // "?modal=user-defaults&tab=apps" becomes "?tab=apps", and replace keeps the old address out
    // of the back history.
    setSearch(
      [...search].filter(([name]) => name !== 'modal'),
      { replace: true },
    )
  }, [modal, search, setSearch])

  const changeSettingsOpen = (isOpen: boolean) => {
    setIsSettingsOpen(isOpen)
    // If the key stayed, the next mount would open the settings again.
    if (!isOpen) getStorage().session.remove(PENDING_MODAL_KEY)
  }
  return {
    openSettings: () => setIsSettingsOpen(true),
    openMemory: () => setIsMemoryOpen(true),
    dialogs: (
      <>
        <SettingsDialog open={isSettingsOpen} onOpenChange={changeSettingsOpen} />
        {isMemoryEnabled && isMemoryOpen !== null && (
          <MemoryDialog open={isMemoryOpen} onOpenChange={setIsMemoryOpen} />
        )}
      </>
    ),
  }
}
