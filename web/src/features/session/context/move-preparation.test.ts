/*
 * Checks what movePreparation carries from an earlier session into its replacement, and for whom.
 * The first test comes in through startRecording, which must open another session in place of
 * yesterday's, while the patient is being removed. The second calls movePreparation directly on
 * two hand-made sessions and counts the requests that add links.
 */
import { expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { connectStandIns, watchToasts } from '@/core/stand-ins.testing'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { configureSDK, createSession, scribeService, startRecording } from '@/features/recording/engine'
import { unlinkPatient } from '../patient/patient-actions'
import { movePreparation } from './move-preparation'

const ravi = { oid: 'p1', username: 'Ravi', age: 40, biologicalSex: 'M' }

it("records nobody under yesterday's patient, whom the doctor removes just before the start", async () => {
  await connectStandIns()
  configureSDK()
  vi.spyOn(getPlatform().audioCapture, 'requestPermission').mockResolvedValue('granted')
  vi.spyOn(scribeService, 'startRecordingForExistingSession').mockResolvedValue({
    ok: true,
    status_code: 200,
  })
  // Created now and then dated back by 24 hours, so that the start finds a session of an earlier
  // day and replaces it.
  const prepared = (await createSession({ patient_details: ravi }))!
  const created_at = new Date(Date.now() - 24 * 3_600_000).toISOString()
  useAppStore.getState().setSessionV2Content(prepared, { created_at })

  // Not awaited before the start, so that the removal and the replacement overlap. The new session
  // must still end up without a patient.
  const removal = unlinkPatient(prepared, 'p1')
  await startRecording(prepared)
  expect(await removal).toBe(true)
  const id = recordingSessionId()
  expect([id === prepared, sessionOf(id)?.phase]).toEqual([false, 'recording'])
  expect(sessionOf(id)?.patient_details).toBeNull()
})

it("takes a patient's history along only for the same patient", async () => {
  const add = vi.spyOn(scribeService, 'addSessionContext').mockResolvedValue({ ok: true, status_code: 200 })
  vi.spyOn(scribeService, 'cancelSession').mockResolvedValue({ success: true } as never)
  vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: false, status_code: 503 })
  const { setSessionV2Content } = useAppStore.getState()
  const session_context = { past_sessions: [{ session_id: 'earlier' }], visits: [{ visit_id: 'v1' }] }
  const move = async (patient_details: typeof ravi) => {
    setSessionV2Content('from', { created_at: '1', patient_details: ravi, session_context })
    setSessionV2Content('to', { created_at: '2', patient_details, session_context: {} })
    await movePreparation('from', 'to')
  }
  // The other patient goes first, because the spy's calls add up over the whole test and this
  // check needs a count of zero.
  await move({ ...ravi, oid: 'p2', username: 'Meera' })
  expect(add).not.toHaveBeenCalled()
  await move(ravi)
  expect(add).toHaveBeenCalledTimes(2)

  // The links are refused this time. The expected message begins with the patient's name, which is
  // not in the text that movePreparation itself passes on.
  const toasts = watchToasts()
  add.mockResolvedValue({ ok: false, status_code: 503 })
  await move(ravi)
  expect(toasts).toContainEqual(expect.stringMatching(/^Ravi.*could not be moved/))
})
