import { useEffect, useSyncExternalStore, type ReactNode } from 'react'
import { Navigate, useLocation } from 'react-router'
import { Listeners } from '@common/listeners.ts'
import { OnboardingState } from '@/core/enums'
import { ConfigFailedScreen, FullScreenLoader } from '@/core/startup'
import { useAppStore } from '@/core/store'
import { useScribeConfig } from '@/core/user-config'
import { saveUserConfig } from './save-user-config'

/**
 * Decided once per page load: the gate can be remounted, and by then its own write would read as "seen
 * before".
 */
let decision: 'show' | 'leave' | null = null
const decided = new Listeners()
const subscribe = (listener: () => void) => decided.add(listener)

/** The store changes first, so that a slow or failed write can't send the doctor back here. */
export function recordOnboardingStep(onboarding_step: OnboardingState, query_params?: string): void {
  useAppStore.getState().setOnboardingState(onboarding_step)
  void saveUserConfig({ data: { onboarding_step }, query_params, showErrorToast: false })
}

function decide(step: OnboardingState | null | undefined, query: string): void {
  if (decision) return
  decision = step ? 'leave' : 'show'
  if (!step) recordOnboardingStep(OnboardingState.ONBOARDING_STARTED, query)
  // The flow is offered only once, finished or not.
  else if (step === OnboardingState.ONBOARDING_STARTED)
    recordOnboardingStep(OnboardingState.ONBOARDING_COMPLETED)
  decided.emit()
}

/** Shows its children to a doctor who has never seen the onboarding, and sends everyone else to a new session. */
export function OnboardingGate({ children }: { children: ReactNode }) {
  const { data: config, isLoading, refetch } = useScribeConfig()
  const { search } = useLocation()
  const outcome = useSyncExternalStore(subscribe, () => decision)

  useEffect(() => {
    if (config) decide(config.onboarding_step, (search || window.location.search).slice(1))
  }, [config, search])

  if (outcome === 'show') return children
  if (!outcome && !config && !isLoading) return <ConfigFailedScreen onRetry={refetch} />
  return (
    <>
      <FullScreenLoader />
      {outcome === 'leave' && <Navigate to="/new-session" replace />}
    </>
  )
}
