import 'fake-indexeddb/auto'
import { fireEvent, screen } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { connectStandIns, renderPage, sentBodies } from '@/core/stand-ins.testing'
import { useAppStore } from '@/core/store'
import { toast } from '@/core/ui'
import { createRecordsClient } from '@/features/records/client'
import { configureSDK } from '@/features/recording/engine'
import { AttachmentLink } from '../../context/attachment-link'
import { setSession } from '../../session.testing'
import { uploadAttachment } from './upload-attachment'

/**
 * The size is exact in bytes. The name has no extension, so the content type alone decides whether
 * the file is accepted.
 */
const file = (type: string, size: number) => new File([new Uint8Array(size)], 'report', { type })
const owner = { bid: 'b1', patientId: 'p1' }

it('refuses a wrong type and a file over 10 MB, and attaches nothing that is only queued', async () => {
  const services = await connectStandIns()
  services.fail({ path: '/mr/', status: 503 })
  expect(await uploadAttachment(file('image/gif', 1), owner)).toBe('Supported formats: PDF, JPG, PNG')
  // The limit is 10 * 1024 * 1024 = 10,485,760 bytes, and this file has one more.
  expect(await uploadAttachment(file('application/pdf', 10_485_761), owner)).toBe(
    'File size must be under 10MB',
  )
  // Passes both checks and reaches the failing service. The client may queue such a document, but
  // a queued one must not count as attached.
  expect(await uploadAttachment(file('application/pdf', 1), owner)).toBe('Upload failed')
})

// The two texts come from different paths: at '/mr/' the client resolves without a usable entry,
// while at '/storage/' it throws.
it.each([
  ['/mr/', 'Upload failed'],
  ['/storage/', 'Failed to upload file'],
])('does not keep an upload that failed at %s for later, since the doctor retries it', async (path, text) => {
  const services = await connectStandIns()
  services.fail({ path, status: 503 })
  expect(await uploadAttachment(file('application/pdf', 1), owner)).toBe(text)
  // Zero pending documents shows that the failed one was taken out of the client's queue again.
  expect(await createRecordsClient().getPendingCounts()).toEqual({ documents: 0, cases: 0 })
})

it('offers no upload where the business denies it, and distinguishes a failed list from an empty one', async () => {
  const services = await connectStandIns()
  // With status 200 this is no failure but a replaced answer, which carries the denial.
  services.fail({ path: '/configuration/', status: 200, body: { denial_list: ['UPLOAD_MEDICAL_RECORDS'] } })
  services.fail({ path: '/mr/', status: 400 })
  useAppStore.setState({ loggedInUserDetails: { uuid: 'u1', 'b-id': 'b2' } })
  renderPage(<AttachmentLink sessionId="s1" patientOid="p2" />)
  fireEvent.click(screen.getByText('Add attachment'))

  const retry = await screen.findByText('Try again')
  await expect.poll(() => screen.queryByText(/Click to upload/), { timeout: 15_000 }).toBeNull()
  // `fireEvent` returns false when a handler prevented the default. Without an upload zone the
  // dialog itself must do so, or the browser would open the dropped file.
  const isLeftToBrowser = fireEvent.drop(screen.getByRole('dialog'), {
    dataTransfer: { files: [file('image/png', 1)] },
  })
  expect(isLeftToBrowser).toBe(false)
  services.clearFaults()
  fireEvent.click(retry)
  await screen.findByText('No documents found')
})

it('attaches one file, whose upload ends after the patient was added, and says that others were left out', async () => {
  const services = await connectStandIns()
  configureSDK()
  const warning = vi.spyOn(toast, 'warning')
  setSession({})
  // The promise's executor runs at once, so `release` is the real resolver as soon as the next
  // statement is done.
  let release = () => {}
  services.fail({ path: '/storage/', times: 1, heldUntil: new Promise<void>((done) => (release = done)) })
  const { unmount } = renderPage(<AttachmentLink sessionId="s1" patientOid="" />)
  fireEvent.click(screen.getByText('Add attachment'))
  fireEvent.drop(await screen.findByText(/Click to upload/), {
    dataTransfer: { files: [file('image/png', 1), file('image/png', 2)] },
  })
  await screen.findByText('Uploading...')
  expect(warning).toHaveBeenCalledWith('Only one file can be added. report was taken.')
  // A quit waits for it
  expect(dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false)
  // The picker and its link are gone while the upload is held, yet its result must still reach the
  // session.
  unmount()
  setSession({ patient_details: { oid: 'p1', username: 'Ravi', age: 40, biologicalSex: 'M' } })
  release()
  // The file was stored without a patient
  const context = { attachments: [{ id: expect.any(String) as string }] }
  // Comparing the whole list also proves that the context was patched once, with a single
  // attachment.
  await expect.poll(() => sentBodies(services, 'PATCH', '/s1/context')).toEqual([{ context }])
})

it('keeps the file that was chosen last, though the upload of the first one ends later', async () => {
  const services = await connectStandIns()
  configureSDK()
  setSession({ patient_details: { oid: 'p1', username: 'Ravi', age: 40, biologicalSex: 'M' } })
  let release = () => {}
  // `times: 1` holds the first upload only, so the second can overtake it.
  services.fail({ path: '/storage/', times: 1, heldUntil: new Promise<void>((done) => (release = done)) })
  services.fail({ path: '/context', status: 200, body: {} })
  renderPage(<AttachmentLink sessionId="s1" patientOid="p1" />)
  const upload = async (name: string) => {
    fireEvent.click(screen.getByText('Add attachment'))
    const files = [new File(['x'], name, { type: 'image/png' })]
    fireEvent.drop(await screen.findByText(/Click to upload/), { dataTransfer: { files } })
  }
  await upload('wrong')
  await screen.findByText('Uploading...')
  // Closes the picker but does not cancel the upload, which goes on in the background.
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' })
  await upload('right')
  await screen.findByText('right')
  release()
  // The page may unload again once no upload is running. Waiting for that ensures that the late
  // result of 'wrong' had its chance to replace 'right'.
  await expect.poll(() => dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(true)
  screen.getByText('right')
})

it.each([
  ['/mr/', 'Upload failed'],
  ['/context', 'This file has too many pages'],
])('keeps the message about a file that failed at %s after the list was closed', async (path, text) => {
  const services = await connectStandIns()
  configureSDK()
  const show = vi.spyOn(toast, 'show')
  setSession({ patient_details: { oid: 'p1', username: 'Ravi', age: 40, biologicalSex: 'M' } })
  let release = () => {}
  const heldUntil = new Promise<void>((done) => (release = done))
  // The upload is held in both cases but gets status 503 in the first alone. In the second it
  // succeeds after the release, and '/context' then refuses the attachment.
  services.fail({ method: 'POST', path: '/mr/', heldUntil, ...(path === '/mr/' && { status: 503 }) })
  services.fail({
    path: '/context',
    status: 400,
    body: { error: { message: 'This file has too many pages' } },
  })
  renderPage(<AttachmentLink sessionId="s1" patientOid="p1" />)
  fireEvent.click(screen.getByText('Add attachment'))
  fireEvent.drop(await screen.findByText(/Click to upload/), {
    dataTransfer: { files: [file('image/png', 1)] },
  })
  await screen.findByText('Uploading...')
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' })
  release()
  // With the picker closed there is no place for an inline error, so the message is a toast that
  // names the patient and stays until dismissed.
  await expect
    .poll(() => show.mock.lastCall, { timeout: 5000 })
    .toEqual(['error', `Ravi: ${text}`, expect.objectContaining({ untilDismissed: true })])
})
