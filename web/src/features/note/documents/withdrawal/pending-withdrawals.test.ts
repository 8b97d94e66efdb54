/*
 * Checks which publish status a note has after its session details are loaded, when the service
 * and this computer disagree. Each test records or clears a pending withdrawal, fakes the
 * service's response and reads the status back from the store.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { sessionOf, useAppStore, type SessionContent } from '@/core/store'
import {
  loadSessionDetails,
  provideCorrectPublishStates,
  scribeService,
  splitSessionDocuments,
} from '@/features/recording/engine'
import { setWithdrawalPending, withPendingWithdrawals } from './pending-withdrawals'

const served = { document_id: 'b', document_type: 'custom' }

const respondWith = (document: object) => {
  const data = { user_status: 'commit', created_at: 1_700_000_000, documents: [document] }
  vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: true, status_code: 200, data })
}
const publishStatus = () => sessionOf('s1')?.documents[0]?.publish.emr_webhook?.status

// Resets the store only. Pending withdrawals are kept in storage, so each test sets its own.
beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  provideCorrectPublishStates(withPendingWithdrawals)
})

it.each([
  ['success', 'outdated', 'outdated'],
  ['unpublished', 'outdated', 'unpublished'],
  ['success', 'unconfirmed', 'success'],
  ['success', 'earlier_patient_details', 'earlier_patient_details'],
  ['unpublished', 'unconfirmed', 'unconfirmed'],
  ['success', 'unpublished', 'success'],
])('a note that is "%s" at the service and "%s" here ends up "%s"', async (there, here, expected) => {
  const publish = (status: string) => ({ publish: { emr_webhook: { status } } })
  const known: Partial<SessionContent> = splitSessionDocuments([{ ...served, ...publish(here) }])
  useAppStore.getState().setSessionV2Content('s1', known)
  // Only the "outdated" rows leave a pending withdrawal; in the others the call clears what an
  // earlier row left behind.
  setWithdrawalPending('s1', served.document_id, here === 'outdated')
  respondWith({ ...served, ...publish(there) })
  await loadSessionDetails('s1')
  expect(publishStatus()).toBe(expected)
})

it.each([
  ['is not published for a patient who was linked later', 60, 'earlier_patient_details'],
  ['is published if another computer has done so since', -600, 'success'],
])('after a restart, a note %s', async (_what, secondsAgo, expected) => {
  onTestFinished(() => setWithdrawalPending('s1', served.document_id, false))
  setWithdrawalPending('s1', served.document_id, true, true)
  // The withdrawal was recorded just now, and 180 seconds of clock difference are allowed. A
  // publish 60 seconds ago is therefore covered by it, while -600 puts the publish ten minutes
  // ahead, which counts as a newer one.
  const emr_webhook = { status: 'success', updated_at: Date.now() / 1000 - secondsAgo }
  respondWith({ ...served, publish: { emr_webhook } })
  await loadSessionDetails('s1')
  expect(publishStatus()).toBe(expected)
})
