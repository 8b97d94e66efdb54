import { expect, it, onTestFinished, vi } from 'vitest'
import { sleep } from '@common/sleep.ts'
import { changeSession, recordingSessionId, sessionOf } from '@/core/store'
import { defaultsSaves, provideUserConfigSources, readServerLists } from '@/core/user-config'
import { createSession } from './create-session'
import { endRecording } from '../ending/end-recording'
import { later, standInSdk } from '../sdk.testing'
import { loadSessionDetails } from './session-loader'
import { changeSessionSettings, keepWaitingSessionsUpToDate } from './session-settings'
import { startRecording } from '../starting/start-recording'

const sdk = standInSdk()
// Vitest hoists this call above the imports. `sdk` is read only when `getSDK` is called, by which
// time it has been assigned.
vi.mock('../sdk-provider', () => ({ getSDK: () => sdk }))

const [english, hindi, tamil] = [
  { id: 'en-IN', name: 'English (India)' },
  { id: 'hi', name: 'Hindi' },
  { id: 'ta', name: 'Tamil' },
]

/** The doctor's defaults, as another computer or the account's page has saved them. */
async function readDefaults(language: typeof english, consent: boolean) {
  provideUserConfigSources({
    loadMyTemplates: async () => ({ ok: true, data: [] }),
    readUserConfig: async () => ({
      supported_languages: [english, hindi, tamil],
      selected_preferences: { languages: [language] },
      settings: { model_training_consent: { value: consent, editable: true } },
    }),
  })
  // Only this read brings the new sources into the store, which is what subscribers react to.
  await readServerLists()
}

it('gives new defaults to sessions that wait to be recorded, except where they have their own settings', async () => {
  // Subscribes now and passes the returned unsubscribe function on as cleanup. Left active, it
  // would send patches for waiting sessions in later tests too.
  onTestFinished(keepWaitingSessionsUpToDate())
  await readDefaults(english, true)
  const ids = [await createSession(), await createSession({ force: true })]
  await readDefaults(hindi, false)
  // Two sessions with two patches each, one for settings and one for consent. The subscriber
  // doesn't await them, hence the polling.
  await vi.waitFor(() => expect(sdk.sessions.patchSessionStatus).toHaveBeenCalledTimes(4))
  const consent = expect.objectContaining({ model_training_consent: false }) as object
  for (const id of ids)
    for (const patch of [{ language_hint: ['hi'] }, { additional_data: consent }])
      expect(sdk.sessions.patchSessionStatus).toHaveBeenCalledWith(expect.objectContaining(patch), id)

  const own = sessionOf(recordingSessionId())!.session_config!
  await changeSessionSettings(recordingSessionId(), { ...own, input_languages: [tamil] })
  await readDefaults(english, false)
  // No wait is needed: a takeover would write to the store synchronously. Tamil differs from the
  // earlier default Hindi, so it counts as the session's own choice.
  expect(sessionOf(recordingSessionId())?.session_config?.input_languages).toEqual([tamil])
})

it('gives new defaults also to a recording that began while they were being saved', async () => {
  await readDefaults(english, true)
  const saving = later<boolean>()
  // Keeps a save of the defaults pending until `saving` settles, so the recording starts while
  // English is still the default. The session has English too, so it then takes over Tamil.
  void defaultsSaves.run(async () => (await saving.promise) && readDefaults(tamil, true))
  const id = (await createSession({ force: true }))!
  await startRecording(id)
  saving.settle(true)
  await vi.waitFor(() => expect(sessionOf(id)?.session_config?.input_languages).toEqual([tamil]))
  await endRecording(id)
})

it('sends changed settings only when the earlier ones have arrived', async () => {
  await readDefaults(english, true)
  const id = (await createSession({ force: true }))!
  const own = sessionOf(id)!.session_config!
  sdk.sessions.patchSessionStatus.mockClear()
  const first = later<{ success: boolean }>()
  // The first patch hangs until it is settled below, while the second change has to wait in the
  // session's queue.
  sdk.sessions.patchSessionStatus.mockReturnValueOnce(first.promise)
  const changes = [hindi, tamil].map((language) =>
    changeSessionSettings(id, { ...own, input_languages: [language] }),
  )
  // Lets pending promises run, so that a second patch sent too early would be counted.
  await sleep(0)
  expect(sdk.sessions.patchSessionStatus).toHaveBeenCalledOnce()
  first.settle({ success: true })
  await Promise.all(changes)
  expect(sdk.sessions.patchSessionStatus).toHaveBeenLastCalledWith(
    expect.objectContaining({ language_hint: ['ta'] }),
    id,
  )
})

it('sends settings again that were lost by a short failure, even if the session was opened again meanwhile', async () => {
  await readDefaults(english, true)
  const id = (await createSession({ force: true }))!
  const config = { ...sessionOf(id)!.session_config!, input_languages: [hindi] }
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  sdk.sessions.patchSessionStatus.mockResolvedValueOnce({ success: false })
  const change = changeSessionSettings(id, config)
  // The retry comes after 5000 ms, so at 1000 ms the session is loaded between the two attempts.
  // If loading replaced the unsaved settings, the change would count as replaced and the retry
  // would be dropped.
  await vi.advanceTimersByTimeAsync(1000)
  await loadSessionDetails(id)
  await vi.runAllTimersAsync()
  expect([await change, sessionOf(id)?.session_config]).toEqual([true, config])
})

it('shows the settings that the service has after two changes in a row have failed', async () => {
  await readDefaults(english, true)
  const id = (await createSession({ force: true }))!
  const own = sessionOf(id)!.session_config!
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  sdk.sessions.patchSessionStatus.mockResolvedValue({ success: false })
  const changes = [hindi, tamil].map((language) =>
    changeSessionSettings(id, { ...own, input_languages: [language] }),
  )
  await vi.runAllTimersAsync()
  // The first change fails when Tamil has already replaced it, so it returns true and only notes
  // that the service still has `own`. The second finds that note under its previous settings,
  // Hindi, and restores `own` instead of Hindi, which never arrived.
  expect([await Promise.all(changes), sessionOf(id)?.session_config]).toEqual([[true, false], own])
})

it('keeps the settings of an expired session for the one that its recording will go into', async () => {
  await readDefaults(english, true)
  const id = (await createSession({ force: true }))!
  const config = { ...sessionOf(id)!.session_config!, input_languages: [hindi] }
  changeSession(id, { expires_at: new Date(0).toISOString() })
  // Any patch would fail, so true with the new settings kept shows that the expired session
  // returned before sending.
  sdk.sessions.patchSessionStatus.mockResolvedValue({ success: false })
  expect([await changeSessionSettings(id, config), sessionOf(id)?.session_config]).toEqual([true, config])
})
