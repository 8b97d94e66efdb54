import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { getStorage } from '@/core/platform'
import { telemetry } from '@/core/telemetry'
import { appActions } from './app-actions'
import { merged, type Change } from './change'
import { defaultState } from './defaults'
import { throttledStorage } from './persistence'
import { withoutReloadableTexts } from './reloadable-texts'
import { persistedPart, mergeStoredState, type PersistedState } from './restore'
import { sessionActions } from './session-actions'
import type { AppStore } from './state'

const storage = throttledStorage<PersistedState>(
  () => getStorage().session,
  (error) => {
    const reason = error instanceof Error ? error.name : 'unknown'
    telemetry.error(new Error(`The page's state could not be stored: ${reason}`), {
      domain: 'infra',
      component: 'app_store',
    })
  },
  withoutReloadableTexts,
)

/**
 * The page's one client-side store. Components read it through selectors, `useAppStore((state) => state.queueCount)`,
 * other code through `useAppStore.getState()`. Actions update the state immutably, and don't notify subscribers if
 * nothing changed.
 */
export const useAppStore = create<AppStore>()(
  persist(
    (set) => {
      const change: Change = (patch) =>
        set((state) => merged(state, typeof patch === 'function' ? patch(state) : patch))
      return { ...defaultState(), ...appActions(change), ...sessionActions(change) }
    },
    {
      name: 'nalvoscribe-ai-store',
      version: 0,
      storage,
      partialize: (state) => persistedPart(state),
      merge: (persisted, current) => mergeStoredState(persisted, current),
    },
  ),
)

/** Stops persisting for the rest of the page's life, so that what a sign-out clears does not come back. */
export const stopPersistingStore = () => storage.stop()

/** Persists the state now instead of within a second. For changes made while the page unloads. */
export const storeNow = () => storage.flush()
