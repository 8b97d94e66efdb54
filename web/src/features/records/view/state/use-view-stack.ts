import { useMemo, useState } from 'react'

export type MainView =
  /** The selected care context, or the prompt to select something. */
  | { kind: 'empty' }
  | { kind: 'smart' | 'preview' | 'original'; recordId: string; caseId?: string }
  | { kind: 'history'; recordId: string; vitalId: string; returnTo: string; caseId?: string }

const EMPTY_STACK: readonly MainView[] = [{ kind: 'empty' }]

/** What the main area shows, and the way back from it. */
export function useViewStack() {
  const [stack, setStack] = useState(EMPTY_STACK)
  const navigation = useMemo(
    () => ({
      reset: () => setStack(EMPTY_STACK),
      showOnly: (view: MainView) => setStack([view]),
      push: (view: MainView) => setStack((views) => [...views, view]),
      replace: (view: MainView) => setStack((views) => [...views.slice(0, -1), view]),
      back: () => setStack((views) => (views.length > 1 ? views.slice(0, -1) : views)),
      /** Leaves a record that no longer exists, if it is on screen. */
      leaveRecord: (id: string) =>
        setStack((views) => (recordIdOf(views.at(-1)!) === id ? EMPTY_STACK : views)),
    }),
    [],
  )
  return { view: stack.at(-1)!, canGoBack: stack.length > 1, navigation }
}

export type Navigation = ReturnType<typeof useViewStack>['navigation']

export const recordIdOf = (view: MainView): string | null => (view.kind === 'empty' ? null : view.recordId)
