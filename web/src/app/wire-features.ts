/*
 * Registers feature functions with the request, user-config and recording modules, which can then
 * use them without importing the features themselves. They cover settings sources, sign-out, and
 * what happens to notes and context as a recording proceeds. The context code is imported inside
 * the callbacks, so this module does not load it at start-up.
 */
import { addExpiredSignOutHold, addLocalDataCleaner, setUnsentAudioCheck } from '@/core/request'
import { provideUserConfigSources } from '@/core/user-config'
import {
  cancelSessionRuns,
  discardUnsavedNotes,
  startSessionRuns,
  withPendingWithdrawals,
} from '@/features/note'
import { onPrintConfigUpdated } from '@/features/print'
import {
  fetchUserConfig,
  hasUnsentAudio,
  keepWaitingSessionsUpToDate,
  notesDue,
  provideContextWriter,
  provideCorrectPublishStates,
  sessionDiscarded,
  sessionRenewed,
} from '@/features/recording/engine'
import { resetRecordsClient, warnOfPendingRecords } from '@/features/records'
import { allTemplatesQuery, loadMyTemplates } from '@/features/templates'

/** Hands the lower layers what they need from the higher ones. Called once, before the first render. */
export function wireFeatures(): void {
  provideUserConfigSources({
    readUserConfig: fetchUserConfig,
    loadMyTemplates,
    allTemplatesQuery,
    onPrintConfigUpdated,
  })

  // Sign-out
  setUnsentAudioCheck(hasUnsentAudio)
  addLocalDataCleaner(resetRecordsClient)
  addExpiredSignOutHold(warnOfPendingRecords)

  // Recording
  keepWaitingSessionsUpToDate()
  provideContextWriter(async (sessionId, markdown) =>
    (await import('@/features/session/context')).prependToContext(sessionId, markdown),
  )
  provideCorrectPublishStates(withPendingWithdrawals)
  notesDue.add(startSessionRuns)
  // Nothing waits for this move, so a failure is caught and logged here; it would otherwise end as
  // an unhandled rejection.
  sessionRenewed.add((from, to) => {
    import('@/features/session/context')
      .then(({ movePreparation }) => movePreparation(from, to))
      .catch((error: unknown) => console.error('What was prepared could not be moved:', error))
  })
  // Discarding a session has two handlers: this one for its runs, the next for its unsaved notes.
  sessionDiscarded.add(cancelSessionRuns)
  sessionDiscarded.add(discardUnsavedNotes)
}
