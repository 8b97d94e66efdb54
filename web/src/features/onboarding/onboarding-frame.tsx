/*
 * Surrounds the onboarding screens with a common header, footer and Back button, and owns the
 * state they share. A screen gets that state through the context and sends back a config, from
 * which the buttons here are drawn. Clicks go through useOneAction, which blocks the buttons while
 * a handler's promise is pending. A change of screen changes the step number, and that drives both
 * the dots and the slide.
 */
import { ArrowLeft, ArrowRight } from 'lucide-react'
import { useEffect, useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { focusMainContent } from '@/core/input'
import { Button, cn, Spinner } from '@/core/ui'
import {
  ONBOARDING_SCREENS,
  OnboardingContext,
  type ActionHandler,
  type OnboardingData,
  type OnboardingFlow,
  type OnboardingScreen,
  type OnboardingScreenConfig,
} from './flow'

const NO_DATA: OnboardingData = { specialities: [], languages: [] }

/** Holds the flow's state, and renders the logo, the step dots and the buttons around the current screen. */
export function OnboardingV2Frame({ children }: { children: ReactNode }) {
  const [screen, goTo] = useState<OnboardingScreen>('welcome')
  const [data, replaceData] = useState(NO_DATA)
  const [screenConfig, setScreenConfig] = useState<OnboardingScreenConfig | null>(null)
  // The screen config is left out of the context value and its dependencies. Screens set it from
  // an effect, and including it would render them again each time they did so.
  const flow = useMemo<OnboardingFlow>(
    () => ({
      screen,
      goTo,
      data,
      // Merges into the current data, so a screen can set its languages without passing the
      // specialities along.
      setData: (change) => replaceData((current) => ({ ...current, ...change })),
      resetData: () => replaceData(NO_DATA),
      setScreenConfig,
    }),
    [screen, data],
  )
  // Counted from one: "preferences" has index 1 and is step 2 of 4.
  const currentStep = ONBOARDING_SCREENS.indexOf(screen) + 1
  const screenArea = useSlideIn(currentStep)
  // Left in the footer, a keyboard user's next stop would be "Skip step"
  useEffect(() => {
    if (screen === 'preferences' || screen === 'setup-check') focusMainContent()
  }, [screen])
  const { running, press } = useOneAction()
  // Until a screen has handed over its config there is no primary action, and the button is
  // disabled and without a label.
  const { primaryAction, skipAction, onBack } = screenConfig ?? {}

  return (
    <OnboardingContext value={flow}>
      <div className="flex h-dvh flex-col overflow-hidden bg-surface">
        <header className="flex h-16 shrink-0 items-center justify-between px-6">
          <img src="/assets/nalvo-logo-desktop.svg" alt="nalvo.scribe" width={192} height={32} />
          <StepDots currentStep={currentStep} totalSteps={ONBOARDING_SCREENS.length} />
        </header>
        {/* Bounded, so that in a large window the buttons stay near the screen they belong to */}
        <main className="relative mx-auto mt-auto max-h-160 min-h-0 w-full max-w-6xl flex-1">
          <div ref={screenArea} className="flex h-full overflow-y-auto px-18 [scrollbar-width:none]">
            <div className="m-auto w-full max-w-4xl py-3">{children}</div>
          </div>
          {onBack && (
            <Button
              variant="outline"
              size="icon"
              aria-label="Back"
              className="absolute top-1/2 left-6 -translate-y-1/2 rounded-full"
              disabled={!!running}
              onClick={press('back', onBack)}
            >
              {running === 'back' ? <Spinner /> : <ArrowLeft />}
            </Button>
          )}
        </main>
        <footer className="mb-auto flex h-28 shrink-0 flex-col items-center gap-1.5 pt-3">
          <Button
            size="lg"
            className="min-w-64"
            disabled={!primaryAction || primaryAction.disabled || !!running}
            onClick={press('primary', primaryAction?.onClick)}
          >
            {primaryAction?.label}
            {running === 'primary' ? <Spinner /> : <ArrowRight />}
          </Button>
          {skipAction && (
            <Button variant="quiet" disabled={!!running} onClick={press('skip', skipAction.onClick)}>
              {running === 'skip' && <Spinner />}
              {skipAction.label}
            </Button>
          )}
          {primaryAction?.subLabel && <p className="mt-1 text-xs text-ink-soft">{primaryAction.subLabel}</p>}
        </footer>
      </div>
    </OnboardingContext>
  )
}

/**
 * The dots convey the step only visually, so the hidden output element states it in words. Being a
 * live region, it lets a screen reader announce the change.
 */
function StepDots({ currentStep, totalSteps }: { currentStep: number; totalSteps: number }) {
  return (
    <div className="flex gap-1.5">
      <output className="sr-only">{`Step ${currentStep} of ${totalSteps}`}</output>
      {Array.from({ length: totalSteps }, (_, index) => (
        <span
          key={index}
          className={cn(
            'h-1.5 rounded-full transition-all duration-500',
            index + 1 === currentStep ? 'w-8 bg-primary' : 'w-4 bg-line',
          )}
        />
      ))}
    </div>
  )
}

type ActionName = 'primary' | 'skip' | 'back'

/** Runs one action at a time. */
function useOneAction() {
  const [running, setRunning] = useState<ActionName | null>(null)
  // The lock is the `running` state, which disables the buttons; this function doesn't check it
  // again.
  async function run(name: ActionName, handler: ActionHandler | undefined) {
    const work = handler?.()
    // Disabling the buttons for a handler that has already finished would only drop the keyboard focus.
    if (!work) return
    setRunning(name)
    // Cleared on failure as well as on success, so a rejected handler doesn't leave the buttons
    // disabled.
    await work.finally(() => setRunning(null))
  }
  // Builds a click handler and doesn't run anything yet. The name tells the frame which button
  // gets the spinner.
  const press = (name: ActionName, handler: ActionHandler | undefined) => () => void run(name, handler)
  return { running, press }
}

/** Slides the element in from the right on a step forward, and from the left on a step back. */
function useSlideIn(step: number) {
  const element = useRef<HTMLDivElement>(null)
  // Starts at the current step, so the first render has direction 0 and doesn't slide.
  const lastStep = useRef(step)
  useLayoutEffect(() => {
    // Going from step 2 to 3 gives 1, so the element starts at 100%, to the right. Going from 3 to
    // 2 gives -1, and it starts at -100%.
    const direction = Math.sign(step - lastStep.current)
    // Stored before the early returns, so that the next change is measured from this step even if
    // nothing was animated.
    lastStep.current = step
    if (!direction || !element.current) return
    // The same scroll area serves all the screens and would otherwise keep the last one's
    // position. This comes before the motion check because it is needed without the animation too.
    element.current.scrollTop = 0
    if (window.matchMedia('(prefers-reduced-motion: reduce)').matches) return
    element.current.animate(
      { translate: [`${direction * 100}%`, '0'] },
      { duration: 500, easing: 'ease-out' },
    )
  }, [step])
  return element
}
