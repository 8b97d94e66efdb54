/*
 * Puts the onboarding together: the gate decides whether the flow appears at all, the frame inside
 * it holds the flow's state, and the screen named by that state fills the frame.
 */
import type { ComponentType } from 'react'
import { CompleteScreen } from './complete-screen'
import { useOnboardingV2, type OnboardingScreen } from './flow'
import { OnboardingV2Frame } from './onboarding-frame'
import { OnboardingGate } from './onboarding-gate'
import { PreferencesScreen } from './preferences/preferences-screen'
import { SetupCheckScreen } from './setup-check/setup-check-screen'
import { WelcomeScreen } from './welcome/welcome-screen'

const SCREENS: Record<OnboardingScreen, ComponentType> = {
  welcome: WelcomeScreen,
  preferences: PreferencesScreen,
  'setup-check': SetupCheckScreen,
  complete: CompleteScreen,
}

export function OnboardingPage() {
  return (
    <OnboardingGate>
      <OnboardingV2Frame>
        <CurrentScreen />
      </OnboardingV2Frame>
    </OnboardingGate>
  )
}

/**
 * A component of its own because the context can be read only below the frame.
 */
function CurrentScreen() {
  const Screen = SCREENS[useOnboardingV2().screen]
  return <Screen />
}
