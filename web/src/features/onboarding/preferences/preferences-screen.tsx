/*
 * Lets the user pick specialities and consultation languages before the first session. The choices
 * live in the shared onboarding data, and only the open state of the custom speciality dialog is
 * local. The next button sends the ids in one configuration write and moves on without waiting for
 * it, while skipping resets the data and sends nothing. Both lead to the setup check.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { telemetry } from '@/core/telemetry'
import { scribeConfigQueryKey } from '@/core/user-config'
import { useOnboardingScreen, useOnboardingV2 } from '../flow'
import { saveUserConfig } from '../save-user-config'
import { Headline } from '../screen-parts'
import { CustomSpecialityDialog } from './custom-speciality-dialog'
import {
  customSpeciality,
  LANGUAGE_OPTIONS,
  SPECIALITY_OPTIONS,
  SUGGESTED_LANGUAGES,
  SUGGESTED_SPECIALITIES,
} from './preference-options'
import { PreferenceSelectGroup, withOption } from './preference-select-group'

/**
 * Passed to the select group and also to `withOption` below, because a speciality typed in the
 * dialog reaches the data without going through the group's own change handler.
 */
const MAX_SPECIALITIES = 3
const MAX_LANGUAGES = 2

const trackPress = (type: AnalyticsEventType) =>
  telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_ONBOARD_PERSONALIZE_CLICKS, type })

export function PreferencesScreen() {
  const { data, setData, resetData, goTo } = useOnboardingV2()
  const { specialities, languages } = data
  const queries = useQueryClient()
  const [isCustomOpen, setIsCustomOpen] = useState(false)

  // Going on needs at least one speciality and one language, since either empty list disables the
  // button.
  useOnboardingScreen(AnalyticsEvent.SCRIBEWEB_ONBOARD_PERSONALIZE, {
    onBack: () => goTo('welcome'),
    primaryAction: {
      label: 'Next',
      disabled: !specialities.length || !languages.length,
      onClick() {
        trackPress(AnalyticsEventType.SETUP)
        // The two lists travel in different shapes: specialities as one comma-joined string, so
        // ids `a` and `b` become `a,b`, and languages as an array nested in `sys_info`.
        const specialization = specialities.map(({ id }) => id).join(',')
        const sys_info = { consult_language: languages.map(({ id }) => id) }
        // Runs in the background and needs no catch, as `saveUserConfig` resolves even on failure.
        // For the same reason the cached configuration is invalidated after a failed write too,
        // and with the toast off the user sees no error.
        void saveUserConfig({ data: { specialization, sys_info }, showErrorToast: false })
          // The service may derive the defaults from them, which the first session must use
          .then(() => queries.invalidateQueries({ queryKey: scribeConfigQueryKey() }))
        goTo('setup-check')
      },
    },
    skipAction: {
      label: 'Skip step',
      onClick() {
        trackPress(AnalyticsEventType.SKIP)
        resetData()
        goTo('setup-check')
      },
    },
  })

  return (
    <div className="mx-auto max-w-2xl space-y-6">
      <div className="space-y-1">
        <Headline>Set your preferences</Headline>
        <p className="text-base text-ink-soft">
          Helps generate notes in the right format and language from session one.
        </p>
      </div>
      <PreferenceSelectGroup
        number={1}
        title="What is your speciality?"
        max={MAX_SPECIALITIES}
        suggested={SUGGESTED_SPECIALITIES}
        allOptions={SPECIALITY_OPTIONS}
        selected={specialities}
        onChange={(chosen) => setData({ specialities: chosen })}
        searchPlaceholder="Search speciality..."
        emptyMessage="No speciality found."
        onSelectOther={() => setIsCustomOpen(true)}
      />
      <PreferenceSelectGroup
        number={2}
        title="What languages do you usually consult in?"
        max={MAX_LANGUAGES}
        suggested={SUGGESTED_LANGUAGES}
        allOptions={LANGUAGE_OPTIONS}
        selected={languages}
        onChange={(chosen) => setData({ languages: chosen })}
        searchPlaceholder="Search language..."
        emptyMessage="No language found."
      />
      {isCustomOpen && (
        <CustomSpecialityDialog
          onClose={() => setIsCustomOpen(false)}
          onAdd={(name) =>
            setData({ specialities: withOption(specialities, customSpeciality(name), MAX_SPECIALITIES) })
          }
        />
      )}
    </div>
  )
}
