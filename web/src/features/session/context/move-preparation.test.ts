import { expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { connectStandIns } from '@/core/stand-ins.testing'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { configureSDK, createSession, scribeService, startRecording } from '@/features/recording/engine'
import { unlinkPatient } from '../patient/patient-actions'

it("records nobody under yesterday's patient, whom the doctor removes just before the start", async () => {
  await connectStandIns()
  configureSDK()
  vi.spyOn(getPlatform().audioCapture, 'requestPermission').mockResolvedValue('granted')
  vi.spyOn(scribeService, 'startRecordingForExistingSession').mockResolvedValue({
    ok: true,
    status_code: 200,
  })
  const ravi = { oid: 'p1', username: 'Ravi', age: 40, biologicalSex: 'M' }
  const prepared = (await createSession({ patient_details: ravi }))!
  const created_at = new Date(Date.now() - 24 * 3_600_000).toISOString()
  useAppStore.getState().setSessionV2Content(prepared, { created_at })

  const removal = unlinkPatient(prepared, 'p1')
  await startRecording(prepared)
  expect(await removal).toBe(true)
  const id = recordingSessionId()
  expect([id === prepared, sessionOf(id)?.phase]).toEqual([false, 'recording'])
  expect(sessionOf(id)?.patient_details).toBeNull()
})
