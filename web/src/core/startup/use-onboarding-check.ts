import { useEffect } from 'react'
import { useAppStore } from '../store'
import type { useScribeConfig } from '../user-config'

/** Whether the user has been through the onboarding, by what the server knows and what happened in this page. */
export function useOnboardingCheck(
  { data, isLoading }: Pick<ReturnType<typeof useScribeConfig>, 'data' | 'isLoading'>,
  path: string,
) {
  const state = useAppStore((store) => store.onboarding_state)
  const step = data?.onboarding_step

  useEffect(() => {
    if (step && !state) useAppStore.getState().setOnboardingState(step)
  }, [step, state])

  return {
    loading: isLoading || (!!step && !state),
    /** The server could not tell. To take that for a new user would send a busy doctor through the onboarding. */
    unknown: !isLoading && !data && !state,
    onboarded: !!state || path.startsWith('/onboarding'),
  }
}
