import type { AppStore } from './state'
import { useAppStore } from './store'

/** Resolves as soon as the store meets the condition. */
export function whenStore(isMet: (state: AppStore) => boolean): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      if (!isMet(useAppStore.getState())) return
      unsubscribe()
      resolve()
    }
    const unsubscribe = useAppStore.subscribe(check)
    check()
  })
}
