import { expect, it, vi } from 'vitest'
import { useAppStore } from '@/core/store'
import { connectStandIns } from '@/core/stand-ins.testing'
import { toast } from '@/core/ui'
import { documentSaveQueue } from '@/features/note/documents'
import { configureSDK, createSession, ensureContextDocument } from '@/features/recording/engine'
import { wireFeatures } from './wire-features'

wireFeatures()

it('says so when a patient gets another session after text was typed in one', async () => {
  await connectStandIns()
  configureSDK()
  const warning = vi.spyOn(toast, 'warning')
  const patient_details = { oid: 'meera', username: 'Meera', age: 40, biologicalSex: 'F' }
  const onlyOpened = (await createSession({ patient_details }))!
  await ensureContextDocument(onlyOpened)
  // On the evening before
  vi.setSystemTime(Date.now() - 86_400_000)
  const prepared = (await createSession({ patient_details, force: true }))!
  vi.useRealTimers()
  // Before the patient was registered
  const withoutPatient = (await createSession({ force: true }))!
  for (const sessionId of [prepared, withoutPatient]) {
    const documentId = (await ensureContextDocument(sessionId))!
    const json = { type: 'doc', content: [] }
    await documentSaveQueue({ sessionId, documentId, json, markdown: 'Allergic to penicillin' })
  }
  await createSession({ patient_details, force: true })
  // "Sessions" can't be opened while a patient from the queue is recorded
  useAppStore.getState().setQueueRecordingAppointmentId('appointment')
  const idsOf = () => new Set(warning.mock.calls.map(([, options]) => options?.id))
  const expected = new Set([prepared, withoutPatient].map((id) => `prepared-${id}`))
  await vi.waitFor(() => expect(idsOf()).toEqual(expected), 15_000)
  for (const [, options] of warning.mock.calls)
    expect(options?.description).toContain('once you have ended this recording')
})
