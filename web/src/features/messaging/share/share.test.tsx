/*
 * Drives the WhatsApp share flow through a small footer, from the button's tooltip to the
 * arguments that the mocked sendDocument receives. The tests fill session s1 with a patient,
 * render the footer, open the dialog, and check the number offered or the message sent. The daily
 * count sits in localStorage and the mocks belong to the module, so both are reset before each
 * test. The whatsapp.testing import has to stay first, since it puts the bridge on window as it
 * loads.
 */
import { setDailyCount, whatsappApi } from '../whatsapp.testing'
import { act, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, it, vi } from 'vitest'
import { connectStandIns, renderPage, watchToasts } from '@/core/stand-ins.testing'
import { changeSession, useAppStore } from '@/core/store'
import { exportDocumentPdf } from '@/features/note/print'
import { useWhatsAppShare } from '.'

// By default the PDF has its image, so one press of Send is enough. Tests that need another
// outcome override a single call.
vi.mock('@/features/note/print', () => ({
  exportDocumentPdf: vi.fn(async () => ({
    buffer: new ArrayBuffer(4),
    fileName: 'note.pdf',
    lacksImage: false,
  })),
}))
beforeEach(() => {
  // Clears the recorded calls but keeps the default implementations, so exports and sends still
  // succeed.
  vi.clearAllMocks()
  setDailyCount(0)
})

/**
 * The note is rebuilt from documentId at each render, so a rerender can change it under an open
 * dialog.
 */
function Footer({ documentId }: { documentId: string }) {
  const share = useWhatsAppShare()!
  const note = { sessionId: 's1', documentId, name: undefined }
  return (
    <>
      <button disabled={share.limitReached} onClick={() => share.onSendWhatsApp(note)}>
        {share.tooltip}
      </button>
      {share.dialog}
    </>
  )
}

/**
 * Must run before renderPage, so that the footer finds the patient in the store. The given oid and
 * mobile are spread last over Sam's details, and the server is returned for tests that script a
 * directory reply.
 */
async function openSession(patient: { oid: string; mobile: string }) {
  const server = await connectStandIns()
  const store = useAppStore.getState()
  store.setWorkspaceID('sample-workspace')
  store.setSessionV2Content('s1', {
    patient_details: { username: 'Sam', age: 40, biologicalSex: 'M', ...patient },
  })
  return server
}
/**
 * Waits for the button to appear. A string has to match the whole name, so 'Send' does not find
 * 'Sent!', while a pattern such as /^19 of 20/ needs only the start of the tooltip.
 */
const button = (name: string | RegExp) => screen.findByRole<HTMLButtonElement>('button', { name })

it("waits for the directory's number, and sends the note that was shown when the dialog opened", async () => {
  const server = await openSession({ oid: 'p1', mobile: '9175550123' })
  const outdated = {
    oid: 'p1',
    username: 'Sam',
    age: 40,
    biologicalSex: 'M',
    mobile: '9175550000',
    ccd: '+1',
  }
  useAppStore.getState().setPatientByOid('p1', outdated)
  // The promise runs its callback at once, so release is already the real resolver when the reply
  // is scripted below.
  let release = () => {}
  const heldUntil = new Promise<void>((resolve) => (release = resolve))
  // Despite the method's name this reply succeeds: it has status 200 and is merely held back until
  // release is called.
  server.fail({
    path: '/patient/p1',
    heldUntil,
    status: 200,
    body: { fln: 'Sam', mobile: '9175550123', ccd: '+1' },
  })
  const page = renderPage(<Footer documentId="first" />)
  await userEvent.click(await button(/^20 of 20/))
  // The store already holds 9175550000 for this patient, yet Send stays disabled until the
  // directory has answered.
  expect((await button('Send')).disabled).toBe(true)
  release()
  await screen.findByDisplayValue('9175550123')
  // The footer now stands for another document, but the export below must still be asked for
  // 'first', the note bound at the click.
  page.rerender(<Footer documentId="second" />)
  await userEvent.click(await button('Send'))
  await button('Sent!')
  expect(exportDocumentPdf).toHaveBeenCalledWith('s1', 'first', 'Prescription')
  // The dial code +1 and 9175550123 are joined to +19175550123. The outer array also proves that
  // there was just one call.
  expect(whatsappApi.sendDocument.mock.calls).toMatchObject([[{ phoneNumber: '+19175550123' }]])
  await button(/^19 of 20/)
})

it('offers no number that the front desk has removed', async () => {
  const server = await openSession({ oid: 'p1', mobile: '+919000000001' })
  server.fail({ path: '/patient/p1', status: 200, body: { fln: 'Samuel' } })
  renderPage(<Footer documentId="first" />)
  await userEvent.click(await button(/^20 of 20/))
  // The name Samuel comes only from the directory's reply, so from here on a missing number is no
  // longer a matter of waiting.
  await screen.findAllByText('Samuel')
  // Watches for 300 ms, so that the session's old number would also be caught if it turned up
  // late.
  await expect(screen.findByDisplayValue('9000000001', {}, { timeout: 300 })).rejects.toThrow()
})

it('offers a corrected number again, but not to another patient', async () => {
  await openSession({ oid: '', mobile: '919000000001' })
  renderPage(<Footer documentId="first" />)
  await userEvent.click(await button(/^20 of 20/))
  await userEvent.clear(await screen.findByDisplayValue('9000000001'))
  await userEvent.keyboard('9000000003')
  await userEvent.click(await button('Send'))
  await button('Sent!')
  await userEvent.keyboard('{Escape}')
  await userEvent.click(await button(/^19 of 20/))
  // The session still says 919000000001, so this number can only come from the correction made
  // before the send.
  await screen.findByDisplayValue('9000000003')
  // The oid is empty as before and the mobile is Sam's original one. Only the other details tell
  // the patients apart, and the correction must not carry over to Uma.
  const patient_details = { oid: '', username: 'Uma', age: 40, biologicalSex: 'F', mobile: '919000000001' }
  act(() => changeSession('s1', { patient_details }))
  await screen.findByDisplayValue('9000000001')
})

it('offers no number while a correction of the patient is being saved', async () => {
  await openSession({ oid: '', mobile: '919000000001' })
  // Merges the flag into the session's ui and leaves its other fields alone. It needs act only
  // once the page is rendered.
  const setChanging = (is_patient_changing: boolean) =>
    changeSession('s1', ({ ui }) => ({ ui: { ...ui, is_patient_changing } }))
  setChanging(true)
  renderPage(<Footer documentId="first" />)
  await userEvent.click(await button(/^20 of 20/))
  expect((await button('Send')).disabled).toBe(true)
  act(() => setChanging(false))
  await screen.findByDisplayValue('9000000001')
})

it('shows the cap first, counts no failed send, and blocks sharing at the limit', async () => {
  await openSession({ oid: '', mobile: '919000000001' })
  const toasts = watchToasts()
  // 19 used leaves 20 - 19 = 1 in the tooltip, and is high enough for the cap dialog to come
  // before the send dialog.
  setDailyCount(19)
  renderPage(<Footer documentId="first" />)
  await userEvent.click(await button(/^1 of 20/))
  await screen.findByText('19 of 20')
  await userEvent.click(await button('Share'))
  // Only the next send fails. The one after it falls back to the default success.
  whatsappApi.sendDocument.mockResolvedValueOnce({ success: false, error: 'Not connected' })
  // The doctor has turned to another program
  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  await userEvent.click(await button('Send'))
  await waitFor(() => expect(toasts).toEqual(['Sam: Not connected']))
  focus.mockRestore()
  expect(document.activeElement).toBe(screen.getByLabelText('WhatsApp Number'))
  await userEvent.click(await button('Send'))
  // 19 and the one successful send make 20, which is the limit.
  expect((await button(/limit reached/)).disabled).toBe(true)
  expect(whatsappApi.sendDocument.mock.lastCall).toMatchObject([{ phoneNumber: '+919000000001' }])
})

it('sends a note without its letterhead image only when asked again', async () => {
  await openSession({ oid: '', mobile: '919000000001' })
  const toasts = watchToasts()
  const pdf = { buffer: new ArrayBuffer(4), fileName: 'note.pdf', lacksImage: true }
  // Both exports lack the image, so the second Send goes through because it was asked for again,
  // not because the image has arrived.
  vi.mocked(exportDocumentPdf).mockResolvedValueOnce(pdf).mockResolvedValueOnce(pdf)
  renderPage(<Footer documentId="first" />)
  await userEvent.click(await button(/^20 of 20/))
  await userEvent.click(await button('Send'))
  await waitFor(() => expect(toasts).toEqual([expect.stringContaining('letterhead image')]))
  expect(whatsappApi.sendDocument).not.toHaveBeenCalled()
  await userEvent.click(await button('Send'))
  await button('Sent!')
})

it("never sends to the earlier patient's number when another computer replaces the patient meanwhile", async () => {
  await openSession({ oid: '', mobile: '919000000001' })
  // The patient is replaced while the PDF is being made, which is after the press of Send and
  // before anything could go out.
  vi.mocked(exportDocumentPdf).mockImplementationOnce(async () => {
    const patient_details = {
      oid: 'p9',
      username: 'Uma',
      age: 40,
      biologicalSex: 'F',
      mobile: '+919000000002',
    }
    act(() => changeSession('s1', { patient_details }))
    return { buffer: new ArrayBuffer(4), fileName: 'note.pdf', lacksImage: false }
  })
  renderPage(<Footer documentId="first" />)
  await userEvent.click(await button(/^20 of 20/))
  await userEvent.click(await button('Send'))
  // Once the new patient's number is on screen the change has reached the dialog, so the check for
  // no call is not made too early.
  await screen.findByDisplayValue('9000000002')
  expect(whatsappApi.sendDocument).not.toHaveBeenCalled()
})

// The leading 0 of 09000000001 gives way to +91, while a number with its own dial code keeps it
// and loses only spaces and punctuation. Typing arrives key by key and pasting all at once, so
// both ways are covered.
it.each([
  ['typed with a trunk prefix', () => userEvent.keyboard('09000000001'), '+919000000001'],
  ['typed with its dial code', () => userEvent.keyboard('+65 9123 4567'), '+6591234567'],
  ['pasted with its dial code', () => userEvent.paste('+1 (917) 555-0123'), '+19175550123'],
])('sends to a number %s', async (_how, enterNumber, phoneNumber) => {
  // Without a stored number the field starts empty, and what is entered is the whole number.
  await openSession({ oid: '', mobile: '' })
  renderPage(<Footer documentId="first" />)
  await userEvent.click(await button(/^20 of 20/))
  await userEvent.click(await screen.findByLabelText('WhatsApp Number'))
  await enterNumber()
  await userEvent.click(await button('Send'))
  await button('Sent!')
  expect(whatsappApi.sendDocument.mock.calls).toMatchObject([[{ phoneNumber }]])
})
