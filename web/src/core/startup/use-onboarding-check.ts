import { useEffect, useState } from 'react'
import { useAppStore } from '../store'
import type { useScribeConfig } from '../user-config'

/** Whether the user has completed the onboarding, according to the server or to this page's own state. */
export function useOnboardingCheck(
  { data, isLoading }: Pick<ReturnType<typeof useScribeConfig>, 'data' | 'isLoading'>,
  path: string,
) {
  const state = useAppStore((store) => store.onboarding_state)
  const step = data?.onboarding_step

  const [wasKnown, setWasKnown] = useState(false)
  if (state && !wasKnown) setWasKnown(true)
  const emptied = wasKnown && !state

  useEffect(() => {
    if (step && !state && !emptied) useAppStore.getState().setOnboardingState(step)
  }, [step, state, emptied])

  return {
    /** The state was cleared, which only a sign-out does. The page is about to navigate away. */
    emptied,
    loading: isLoading || (!!step && !state),
    /** The configuration could not be read. That must not send a known doctor through the onboarding. */
    unknown: !isLoading && !data && !state,
    onboarded: !!state || path.startsWith('/onboarding'),
  }
}
