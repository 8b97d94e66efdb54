/*
 * Shows the microphone step next to the background checks and decides when onboarding may
 * continue. Permission and check results come from hooks, and the same values drive the rows, the
 * warnings and the next button. On Windows the microphone section is left out and its permission
 * counts as granted, so only the checks hold the button back. Both ways forward lead to the
 * completion screen.
 */
import { CircleCheck, Hourglass, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { telemetry } from '@/core/telemetry'
import { cn, OptionSelect, Spinner } from '@/core/ui'
import { useOnboardingScreen, useOnboardingV2 } from '../flow'
import { assetUrl, Headline, NumberBadge } from '../screen-parts'
import { useAudioInputs, useMicLevels, useSetupMicPermission } from './microphone-hooks'
import type { CheckStatus, SetupCheck } from './setup-checks'
import { useFailedChecksWarning, useMicBlockedWarning } from './setup-warnings'
import { useSystemChecks } from './use-system-checks'

export function SetupCheckScreen() {
  const { goTo } = useOnboardingV2()
  // Windows has no permission prompt for desktop programs.
  const isWindows = /windows/i.test(navigator.userAgent)
  const microphone = useSetupMicPermission({ skip: isWindows })
  const { checks, allChecksDone, hasFailures, retryFailedChecks } = useSystemChecks()
  // Due only when every check has ended and at least one failed. A retry puts the failed rows back
  // to running, which makes this false and withdraws the warning until the new results are in.
  useFailedChecksWarning(allChecksDone && hasFailures, retryFailedChecks)
  // Tests `status` rather than `isGranted`, because a permission that is still unknown is not
  // granted either but should not be reported as blocked.
  useMicBlockedWarning(microphone.status === 'denied')

  // Builds a click handler for the given event type, so next and skip differ only in what they
  // report. Failed checks do not disable the next button: it waits just for the checks to end and
  // for microphone access.
  const finish = (type: AnalyticsEventType) => () => {
    telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_ONBOARD_SETUP_CLICKS, type })
    goTo('complete')
  }
  useOnboardingScreen(AnalyticsEvent.SCRIBEWEB_ONBOARD_SETUP, {
    onBack: () => goTo('preferences'),
    primaryAction: {
      label: 'Next',
      disabled: !allChecksDone || !microphone.isGranted,
      onClick: finish(AnalyticsEventType.SYSTEM_CHECKS),
    },
    skipAction: { label: 'Skip step', onClick: finish(AnalyticsEventType.SKIP) },
  })

  return (
    <div className={cn('space-y-5', isWindows && 'mx-auto max-w-md')}>
      <Headline>Let’s check your setup</Headline>
      <div className={cn('grid gap-10', !isWindows && 'md:grid-cols-2')}>
        {!isWindows && <MicrophoneSection isGranted={microphone.isGranted} />}
        <Section
          number={isWindows ? 1 : 2}
          heading="Running background checks"
          text="Running a few quick checks to make sure NalvoScribe works smoothly on your device."
        >
          <ul aria-live="polite" className="space-y-2">
            {checks.map((check) => (
              <CheckRow key={check.id} check={check} />
            ))}
          </ul>
        </Section>
      </div>
    </div>
  )
}

/**
 * The number comes from the caller because the checks are step 1 on Windows, where they stand
 * alone, and step 2 elsewhere.
 */
function Section(section: { number: number; heading: string; text: string; children: ReactNode }) {
  return (
    <section className="min-w-0">
      <div className="flex items-center gap-2">
        <NumberBadge number={section.number} />
        <h2 className="text-base font-semibold">{section.heading}</h2>
      </div>
      <p className="mt-1.5 mb-3 text-ink-soft">{section.text}</p>
      {section.children}
    </section>
  )
}

function MicrophoneSection({ isGranted }: { isGranted: boolean }) {
  // Inputs are listed once access is granted. Until the list arrives the selected id is empty, so
  // the meter first captures with an empty id and restarts when the first real id replaces it.
  const { inputs, selectedDeviceId, setSelectedDeviceId } = useAudioInputs({ enabled: isGranted })
  // The select is disabled both without access and with an empty list, but only the second case
  // reads "No microphones". An input without a label is shown as "Microphone".
  return (
    <Section
      number={1}
      heading="Allow microphone permission"
      text="Microphone access is required to record consultations and generate transcriptions and documentation."
    >
      <div className="flex items-center gap-4">
        <OptionSelect
          aria-label="Microphone"
          className="min-w-0"
          placeholder={isGranted && !inputs.length ? 'No microphones' : 'Select microphone'}
          disabled={!isGranted || !inputs.length}
          options={inputs.map(({ deviceId, label }) => ({ id: deviceId, name: label || 'Microphone' }))}
          value={selectedDeviceId}
          onSelectionChange={setSelectedDeviceId}
        />
        <LevelMeter isActive={isGranted} deviceId={selectedDeviceId} />
      </div>
      <img
        src={assetUrl(/mac/i.test(navigator.userAgent) ? 'mic-prompt-macos.svg' : 'mic-prompt.svg')}
        alt="Microphone permission prompt"
        width={420}
        height={231}
        className={cn('mt-3 w-full transition-opacity', isGranted && 'opacity-50')}
      />
    </Section>
  )
}

function LevelMeter({ isActive, deviceId }: { isActive: boolean; deviceId: string }) {
  // A bar lights up above 0.05, a mean of about 13 out of 255: 13 / 255 is 0.051 and lights it, 12
  // / 255 is 0.047 and does not. Changing the device restarts the capture, and the bars drop to
  // zero meanwhile.
  const levels = useMicLevels({ enabled: isActive, deviceId, barCount: 11 })
  return (
    <div aria-hidden className={cn('flex shrink-0 gap-0.75', !isActive && 'opacity-50')}>
      {levels.map((level, bar) => (
        <span key={bar} className={cn('h-4 w-0.75 rounded-full', level > 0.05 ? 'bg-success' : 'bg-line')} />
      ))}
    </div>
  )
}

/**
 * Keyed by the status type, so a new status without a colour fails type checking.
 */
const ROW_COLOURS: Record<CheckStatus, string> = {
  pending: 'bg-sunken opacity-60',
  running: 'border-info-line bg-info-soft',
  passed: 'border-success-line bg-success-soft',
  failed: 'border-warning-line bg-warning-soft',
}

const CheckStatusIcon = ({ status }: { status: CheckStatus }) =>
  ({
    pending: <Hourglass className="text-ink-faint" />,
    running: <Spinner className="text-info" />,
    passed: <CircleCheck className="text-success" />,
    failed: <TriangleAlert className="text-warning" />,
  })[status]

function CheckRow({ check }: { check: SetupCheck }) {
  // The second line of the row is read from the check by its status, so a running internet check
  // shows its `running` text. This works because the status names are also the text keys in
  // `SETUP_CHECKS`.
  return (
    <li
      className={cn(
        'flex items-center gap-3 rounded-lg border px-3.5 py-3 transition-colors [&_svg]:size-5',
        ROW_COLOURS[check.status],
      )}
    >
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{check.title}</p>
        <p className="truncate text-xs text-ink-soft">{check[check.status]}</p>
      </div>
      <CheckStatusIcon status={check.status} />
    </li>
  )
}
