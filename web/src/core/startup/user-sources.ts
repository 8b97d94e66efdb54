import type { OnboardingState } from '../enums'

/** What the start-up gate needs of the features, which it doesn't know itself. */
export interface UserSources {
  /** The user's configuration; `data` is empty while it loads and when it can't be had. */
  config: {
    data: { onboarding_step?: OnboardingState | null | undefined } | null | undefined
    isLoading: boolean
    refetch: () => Promise<unknown>
  }
  getLatestSessionId: () => Promise<string | null>
  loadSessionDetails: (sessionId: string) => Promise<unknown>
}
