/*
 * Renders the last step of the onboarding: a greeting built from the signed-in doctor's details
 * beside a fixed list of next steps. It draws no button itself but hands one to the surrounding
 * frame through useOnboardingScreen. Pressing that button tracks the click, records the onboarding
 * as completed, empties the collected choices and then opens a new session.
 */
import { useNavigate } from 'react-router'
import { AnalyticsEvent, AnalyticsEventType, OnboardingState } from '@/core/enums'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { Badge } from '@/core/ui'
import { useOnboardingScreen, useOnboardingV2 } from './flow'
import { recordOnboardingStep } from './onboarding-gate'
import { assetUrl, Headline, NumberBadge } from './screen-parts'

/**
 * Pairs of title and description, numbered on screen in this order. The title is also the React
 * key, so no two may be equal.
 */
const NEXT_STEPS = [
  ['Complete your clinic profile', 'Personalises notes with your clinic name, EMR, and specialty'],
  ['Set your default note format', 'Every session auto-generates in your preferred template'],
  ['Learn your keyboard shortcuts', 'Start and end recordings without touching the mouse'],
  ['Share notes via WhatsApp', 'Send prescriptions and visit summaries directly to patients'],
]

export function CompleteScreen() {
  const navigate = useNavigate()
  const { resetData } = useOnboardingV2()
  const doctor = useAppStore((state) => state.loggedInUserDetails)
  // Blank or missing parts drop out: "Dr. " and "Asha" give "Dr. Asha", and with neither the name
  // is "", for which the headline leaves out its comma too.
  const name = [doctor?.s?.trim(), doctor?.fn?.trim()].filter(Boolean).join(' ')

  useOnboardingScreen(AnalyticsEvent.SCRIBEWEB_ONBOARD_COMPLETE, {
    primaryAction: {
      label: 'Record my first session',
      onClick() {
        telemetry.track({
          name: AnalyticsEvent.SCRIBEWEB_ONBOARD_COMPLETE_CLICKS,
          type: AnalyticsEventType.START_NEW_SESSION,
        })
        // This sets the store at once and doesn't wait for the save, so a slow request can't hold
        // up the navigation below.
        recordOnboardingStep(OnboardingState.ONBOARDING_COMPLETED)
        resetData()
        // Replacing the history entry keeps the browser's Back button from returning to the
        // finished flow.
        void navigate('/new-session?autostart=1', { replace: true })
      },
    },
  })

  return (
    <div className="grid items-center gap-10 md:grid-cols-2">
      <div className="space-y-3">
        <img
          src={assetUrl(doctor?.gen === 'F' ? 'thumbs-up-female.svg' : 'thumbs-up.svg')}
          alt="Doctor giving a thumbs up"
          width={168}
          height={168}
        />
        <Headline>
          {`Congratulations 🎉${name && `, ${name}`}!`}
          <br />
          You’re all set to go!
        </Headline>
        <p className="text-base text-ink-soft">
          Your setup is complete. Start using NalvoScribe to record consultations and generate clinical notes
          with ease.
        </p>
      </div>
      <section className="rounded-xl border bg-canvas p-5">
        <Badge tone="primary" className="uppercase">
          takes approx 5 minutes
        </Badge>
        <h2 className="mt-3 text-lg font-semibold">Get more out of NalvoScribe</h2>
        <p className="mt-1 text-ink-soft">
          No rush – you can complete these whenever you wish to. Each step unlocks a feature or improves your
          notes on NalvoScribe.
        </p>
        <ol className="mt-4 space-y-3.5">
          {NEXT_STEPS.map(([title, description], index) => (
            <li key={title} className="flex gap-3">
              <NumberBadge number={index + 1} />
              <div>
                <p className="font-medium">{title}</p>
                <p className="text-xs text-ink-soft">{description}</p>
              </div>
            </li>
          ))}
        </ol>
      </section>
    </div>
  )
}
