/*
 * Defines the contract between the onboarding frame and the screens inside it. The frame provides
 * the context value, from which a screen reads the collected data and moves to another screen. In
 * the other direction, a screen passes its button labels and handlers up through
 * useOnboardingScreen, and they are withdrawn when it unmounts.
 */
import { createContext, use, useEffect, useLayoutEffect } from 'react'
import type { AnalyticsEvent } from '@/core/enums'
import type { NamedOption } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { useLatest } from '@/core/ui'

/**
 * The order matters: the frame takes the step number and the direction of the slide from a
 * screen's position here.
 */
export const ONBOARDING_SCREENS = ['welcome', 'preferences', 'setup-check', 'complete'] as const
export type OnboardingScreen = (typeof ONBOARDING_SCREENS)[number]
export type OnboardingOption = NamedOption

export interface OnboardingData {
  specialities: OnboardingOption[]
  languages: OnboardingOption[]
}

export type ActionHandler = () => void | Promise<void>

/** What a screen configures in the surrounding frame. */
export interface OnboardingScreenConfig {
  primaryAction: { label: string; subLabel?: string; disabled?: boolean; onClick: ActionHandler }
  skipAction?: { label: string; onClick: ActionHandler }
  onBack?: ActionHandler
}

export interface OnboardingFlow {
  screen: OnboardingScreen
  goTo: (screen: OnboardingScreen) => void
  data: OnboardingData
  setData: (change: Partial<OnboardingData>) => void
  resetData: () => void
  setScreenConfig: (config: OnboardingScreenConfig | null) => void
}

export const OnboardingContext = createContext<OnboardingFlow | null>(null)

export function useOnboardingV2(): OnboardingFlow {
  const flow = use(OnboardingContext)
  if (!flow) throw new Error('useOnboardingV2 must be used within <OnboardingV2Frame>')
  return flow
}

/** Reports that a screen is shown and gives the frame its buttons, which always call the latest handlers. */
export function useOnboardingScreen(viewEvent: AnalyticsEvent, config: OnboardingScreenConfig): void {
  const { setScreenConfig } = useOnboardingV2()
  const latest = useLatest(config)
  const { label, subLabel, disabled } = config.primaryAction
  const skipLabel = config.skipAction?.label
  const hasBack = !!config.onBack

  useEffect(() => telemetry.track({ name: viewEvent }), [viewEvent])
  useLayoutEffect(() => {
    // The config may be a new object on each render, so the effect depends on its labels and flags
    // and reaches the handlers through the ref. Depending on the object itself would update the
    // frame after each such render. As a layout effect it runs before the browser paints, so a
    // screen doesn't appear with its predecessor's buttons.
    setScreenConfig({
      primaryAction: { label, subLabel, disabled, onClick: () => latest.current.primaryAction.onClick() },
      ...(skipLabel && {
        skipAction: { label: skipLabel, onClick: () => latest.current.skipAction?.onClick() },
      }),
      ...(hasBack && { onBack: () => latest.current.onBack?.() }),
    })
    return () => setScreenConfig(null)
  }, [setScreenConfig, latest, label, subLabel, disabled, skipLabel, hasBack])
}
