import { useEffect, useState } from 'react'
import { useAppStore } from '../store'
import type { useScribeConfig } from '../user-config'

/** Whether the user has been through the onboarding, by what the server knows and what happened in this page. */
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
    /** Only a sign-out takes the state away again. The page has lost its data and is about to be left. */
    emptied,
    loading: isLoading || (!!step && !state),
    /** The configuration could not be read. That must not send a known doctor through the onboarding. */
    unknown: !isLoading && !data && !state,
    onboarded: !!state || path.startsWith('/onboarding'),
  }
}
