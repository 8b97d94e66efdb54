import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watchToasts } from '@/core/stand-ins.testing'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { languageChoice } from '@/core/user-config'
import { createSession, hasSameSettings } from '@/features/recording/engine'
import { later, standInSdk } from '@/features/recording/engine/sdk.testing'
import { resetStore, setSession } from '../session.testing'
import { initialForm, saveSessionSettings } from './session-settings'

let sdk: ReturnType<typeof standInSdk>
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))

const [hindi, tamil, auto] = [
  { id: 'hi', name: 'Hindi' },
  { id: 'ta', name: 'Tamil' },
  { id: 'auto_detect', name: 'Auto' },
]
const edited = {
  input_languages: [hindi, tamil],
  output_format_template: [],
  consultation_mode: 'dictation',
  model_type: 'lite',
}

beforeEach(() => {
  sdk = standInSdk()
  resetStore()
})
afterEach(() => void vi.restoreAllMocks())

it("keeps an edit made while the session is being created, and sends it under the server's id", async () => {
  const created = later<void>()
  sdk.sessions.createSession.mockImplementationOnce(async () => {
    await created.promise
    return {
      success: true,
      data: { session_id: 'real', created_at: '1770000000', expires_at: '', upload_url: { url: '' } },
    }
  })
  // Not awaited, so the save below starts while the creation still waits for created to settle. At
  // that point recordingSessionId() cannot be 'real' yet.
  void createSession()
  const saved = saveSessionSettings(recordingSessionId(), edited)
  created.settle()
  await saved
  expect(sessionOf('real')?.session_config).toEqual(edited)
  // Exactly one request is expected: the languages go out as their ids, and the second argument is
  // the server's id.
  expect(sdk.sessions.patchSessionStatus.mock.calls).toEqual([
    [{ templates: [], language_hint: ['hi', 'ta'], model: 'lite', session_mode: 'dictation' }, 'real'],
  ])
})

it('restores the settings and shows an error when the change is rejected', async () => {
  const toasts = watchToasts()
  // Differs from the edit only in the model, so the comparison at the end proves that 'lite' was
  // taken back to 'pro'.
  const before = { ...edited, model_type: 'pro' }
  setSession({ created_at: '1770000000', session_config: before })
  const refusal = { success: false, error: { httpStatus: 400 } }
  sdk.sessions.patchSessionStatus.mockResolvedValue(refusal)
  await saveSessionSettings('s1', edited)
  expect([sessionOf('s1')?.session_config, toasts]).toEqual([
    before,
    ['The new settings could not be saved. The earlier ones apply.'],
  ])
})

it("names the templates of a session that was loaded, so that they can become the doctor's defaults", () => {
  const soap = { id: 't1', name: 'SOAP' }
  useAppStore.getState().setUserSelectedTemplatesList([soap])
  // The session's template has a matching id but an empty name, so the result can only come from
  // the list of selected templates.
  setSession({ session_config: { ...edited, output_format_template: [{ id: 't1', name: '' }] } })
  expect(initialForm('s1').output_format_template).toEqual([soap])
})

it('lets automatic detection exclude other languages, and ignores their order', () => {
  // Automatic detection sits between the two languages here, so it does not win by being first or
  // last in the selection.
  expect(languageChoice([hindi, auto, tamil])).toEqual({
    input_languages: [auto],
    auto_detect_language: true,
  })
  expect(hasSameSettings(edited, { ...edited, input_languages: [tamil, hindi] })).toBe(true)
})
