/*
 * Panels are rendered through the kit's test helper with stubbed client calls, and driven as a
 * user would drive them. The groups cover the history of one vital, the original record with its
 * smart report, and the upload modal. Fixtures at the top are shared, and the expected texts and
 * counts below depend on their exact values, so a changed reading can break several tests.
 */
import { act, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { DescribeResponse, MedicalRecordsClient, ParameterTrend } from '../../client'
import { renderInKit } from '../kit.testing'
import { parseDateText } from '../model/dates'
import { toRecordView } from '../model/view-models'
import { retryFailedLoads } from '../smart/use-load'
import { useRecordDetail } from '../smart/use-record-detail'
import { OriginalRecordPanel } from './original-record-panel'
import { SmartUploadModal } from './upload-modal'
import { VitalHistoryPanel } from './vital-history-panel'

/**
 * The three vitals differ on purpose: one has a unit, a range and an id for its trend, one has a
 * range but no such id, and one has text for a value and no range.
 */
const smart_report = {
  verified: [
    { id: 'hb', name: 'Hb', value: 10.5, unit: 'g/dL', range: '12-16', nalvo_id: 'lab-hb' },
    { id: 'k', name: 'Potassium', value: 4, range: '3.5-5' },
    { id: 'colour', name: 'Urine colour', value: 'Yellow' },
  ],
}
/**
 * Deliberately out of date order. February has no value, and neither March nor February names a
 * document.
 */
const trend: ParameterTrend = {
  unit: 'g/dL',
  vitals_info: [
    { date: 1, val: 9, display_time: "01 Jan'24", display_result: 'Low', document_id: 'january' },
    { date: 4, val: 13, display_time: "01 Apr'24", display_result: 'Normal', document_id: 'april' },
    { date: 3, val: 11, display_time: "01 Mar'24", display_result: 'Abnormal' },
    { date: 2, display_time: "01 Feb'24" },
  ],
}
/**
 * The patient differs from the helper's "p1", so a test can tell whose trend is requested.
 */
const records = [{ document_id: 'r1', patient_id: 'linked', is_smart: true }]

/**
 * A description passed in is spread last, so it can add files or replace the report.
 */
const clientWith = (description: DescribeResponse = {}) => ({
  describeDocument: vi.fn(async () => ({ smart_report, ...description })),
  getSmartReport: async () => smart_report,
  getParameterTrend: vi.fn<MedicalRecordsClient['getParameterTrend']>(async () => trend),
})

const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })
/**
 * Waits for the checkbox, since rows appear only after the stubbed calls resolve.
 */
const tick = async (name: RegExp) => userEvent.click(await screen.findByRole('checkbox', { name }))

// The virtual list renders as many rows as fit.
beforeEach(() => {
  // jsdom does no layout and reports heights of 0. A 500 pixel view with 50 pixel rows has room
  // for ten, more than the four readings.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(500)
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(50)
})
afterEach(() => {
  vi.restoreAllMocks()
  // One test installs fake timers. Restoring them here keeps a failure in it from stalling later
  // tests.
  vi.useRealTimers()
})

describe('the vital history', () => {
  const history = (vitalId = 'hb') => <VitalHistoryPanel recordId="r1" vitalId={vitalId} />

  it('keeps readings selected across the tabs, and copies the newest first', async () => {
    const client = clientWith()
    const { actions } = renderInKit(history(), { client, records })
    await tick(/^13/)
    await userEvent.click(button('Out of range (1)'))
    // The footer counts ticked readings that the tab shows, against all four. April's 13 is in
    // range, so it is hidden here but stays ticked.
    screen.getByText('0 of 4 selected')
    await tick(/^9/)
    await userEvent.click(button('All (4)'))

    // A copy handler that returns false refuses the copy, so the selection must survive the first
    // click and clear after the second.
    actions.onCopyToNote.mockReturnValueOnce(false)
    await userEvent.click(button('Copy to note'))
    screen.getByText('2 of 4 selected')
    await userEvent.click(button('Copy to note'))
    screen.getByText('0 of 4 selected')
    // Index 1 is the second call, the one that was accepted.
    const [text, , rows] = actions.onCopyToNote.mock.calls[1]!
    expect(text).toBe('**Hb — Historical data:**\nHb: 13 g/dL (01 Apr 24)\nHb: 9 g/dL (01 Jan 24)')
    // The newest reading is the row itself, and the older one hangs below it in `readings`.
    expect(rows).toMatchObject([{ value: '13', source: 'history', readings: [{ value: '9', unit: 'g/dL' }] }])
    // One request serves both tabs, and it names the record's own patient rather than the one
    // being viewed.
    expect(client.getParameterTrend.mock.calls).toMatchObject([[{ patientId: 'linked' }]])
  })

  it('offers neither a copy without a value nor a record without a document', async () => {
    const { actions } = renderInKit(history(), { client: clientWith(), records })
    // The dash stands for February, which has no value. It can be ticked, but there is nothing to
    // copy.
    await tick(/^—/)
    expect(button('Copy to note').disabled).toBe(true)
    const links = screen.getAllByText('View record')
    // April and January have documents. With the newest first, the second link is January's.
    expect(links).toHaveLength(2)
    await userEvent.click(links[1]!)
    expect(actions.openOriginal).toHaveBeenCalledWith('january', 'history', 'hb', undefined)
  })

  it('shows no other vital’s readings for one without an id', async () => {
    const { rerender } = renderInKit(history(), { client: clientWith(), records })
    await screen.findByText('01 Apr 24')
    // Potassium has no trend id, so the haemoglobin readings already on screen must vanish at
    // once.
    rerender(history('k'))
    screen.getByText('Potassium')
    expect(screen.queryByRole('checkbox')).toBeNull()
  })

  // The mock is told to reject before rendering, since the panel asks for the trend as soon as it
  // can. Exactly one message and one step back are expected.
  it('goes back with a message when the trend fails', async () => {
    const client = clientWith()
    client.getParameterTrend.mockRejectedValue(new Error('offline'))
    const { actions } = renderInKit(history(), { client, records })
    await waitFor(() =>
      expect(actions.onToast.mock.calls).toEqual([['Failed to load vital history', 'error']]),
    )
    expect(actions.back).toHaveBeenCalledOnce()
  })
})

describe('the original record', () => {
  const original = <OriginalRecordPanel recordId="r1" onBack={() => {}} />
  // An inline data URL, so the photo needs no request.
  const photo = { files: [{ asset_url: 'data:image/png;base64,', file_type: 'IMG' }] }

  it('filters and copies the vitals beside the document', async () => {
    const { actions } = renderInKit(original, { client: clientWith(photo), records })
    await tick(/Potassium/)
    // Typing a search drops the tick on Potassium, and "HB" finds "Hb" whatever the case.
    await userEvent.type(screen.getByPlaceholderText('Search vitals'), 'HB')
    screen.getByText('0 of 1 selected')
    // The tab stays although the search leaves it with no vital. Its count follows the search, but
    // its presence follows the whole report.
    button('No interpretation (0)')

    await userEvent.click(button('Show latest readings'))
    const latest = (await screen.findByText('LATEST READINGS FOR HB')).parentElement!
    // Each text is a value followed directly by its date, so "1301 Apr 24" is 13 on 01 Apr 24. The
    // unit is left out because it equals the report's, February shows a bare dash, and January
    // falls outside the newest three.
    expect(
      within(latest)
        .getAllByRole('listitem')
        .map((item) => item.textContent),
    ).toEqual(['1301 Apr 24', '1101 Mar 24', '—'])
    await tick(/Hb/)
    await userEvent.click(button('Collapse smart report panel'))
    // Collapsing removes the button that had the focus, so its replacement must take it. Enter
    // then expands the panel without the mouse.
    expect(document.activeElement).toBe(button('Expand smart report panel'))
    await userEvent.keyboard('{Enter}')
    await userEvent.click(button('Copy to note'))
    // The tick made before collapsing is still there to be copied.
    expect(actions.onCopyToNote.mock.calls[0]![0]).toBe('Hb: 10.5 g/dL (Ref: 12-16)')
  })

  it('says while a photo is loading, and loads it again after a failure', async () => {
    const slow = { files: [{ asset_url: 'https://files.test/photo', file_type: 'IMG' }] }
    renderInKit(original, { client: clientWith(slow), records })
    // jsdom loads no images, so the test fires the error and load events itself.
    fireEvent.error(await screen.findByAltText(/ 1$/))
    screen.getByText("Couldn't load this document.")
    // Wrapped in `act` so that the state changes are on screen before the next line looks for
    // them.
    act(retryFailedLoads)
    screen.getByText('Loading document…')
    fireEvent.load(screen.getByAltText(/ 1$/))
    expect(screen.queryByText('Loading document…')).toBeNull()
  })

  it('loads the vitals and files of a report again that was corrected while it is open', async () => {
    // Each answer is given once, so seeing 131 proves a second request rather than a repeated
    // first answer.
    const getSmartReport = vi
      .fn<MedicalRecordsClient['getSmartReport']>()
      .mockResolvedValueOnce({ verified: [{ name: 'Sodium', value: 113 }] })
      .mockResolvedValueOnce({ verified: [{ name: 'Sodium', value: 131 }] })
    const report = { document_id: 'corrected', is_smart: true, u_at: 1 }
    const client = { ...clientWith(photo), getSmartReport }
    const { store } = renderInKit(<OriginalRecordPanel recordId="corrected" onBack={() => {}} />, {
      client,
      records: [report],
    })
    await screen.findByText('113')
    // A higher `u_at` becomes a new revision in the view, and that is what triggers the reload.
    act(() => store.getState().records.setAll([toRecordView({ ...report, u_at: 2 })]))
    await screen.findByText('131')
    expect(client.describeDocument).toHaveBeenCalledTimes(2)
  })

  it('offers nothing but its link for a file behind plain http', async () => {
    // The scheme is in capitals, so the check must not depend on case.
    const client = clientWith({ files: [{ asset_url: 'HTTP://files.test/a', file_type: 'HTML' }] })
    // No records are given, so the panel must also work for one that the store doesn't hold.
    renderInKit(original, { client })
    await screen.findByText(/insecure \(http\) link/, {}, { timeout: 20_000 })
    expect(
      screen.getAllByRole('button').map((one) => one.getAttribute('aria-label') ?? one.textContent),
    ).toEqual(['Back', 'Copy link'])
  })

  it('is loaded once a minute, and its files are released only when no panel shows them', async () => {
    // Only these two are faked. Promises and other timers run as usual.
    vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
    const revoke = vi.spyOn(URL, 'revokeObjectURL').mockImplementation(() => {})
    const client = clientWith({ files: [{ asset_url: 'blob:file', file_type: 'PDF' }] })
    // The hook alone, without a panel's markup, so the text is just its status.
    const Panel = () => useRecordDetail('r1').status
    const { rerender, container } = renderInKit(<Panel key="first" />, { client })
    await act(() => vi.advanceTimersByTimeAsync(1000))
    // A new key unmounts the first panel and mounts another. The second finds the detail already
    // loaded, so the call count stays at 1.
    rerender(<Panel key="second" />)
    expect([container.textContent, client.describeDocument.mock.calls.length]).toEqual(['loaded', 1])

    vi.advanceTimersByTime(120_000)
    // Two minutes pass, but a mounted panel still holds the file.
    expect(revoke).not.toHaveBeenCalled()
    rerender(null)
    vi.advanceTimersByTime(60_000)
    // A minute after the last panel is gone, the blob URL is revoked, and just once.
    expect(revoke.mock.calls).toEqual([['blob:file']])
  })
})

it('collects each file once with its type, date and a new care context', async () => {
  const [onUpload, onClose] = [vi.fn(), vi.fn()]
  const createCase = vi.fn<MedicalRecordsClient['createCase']>(async () => ({ id: 'visit' }))
  renderInKit(<SmartUploadModal onUpload={onUpload} onClose={onClose} />, { client: { createCase } })
  const file = new File(['x'], 'report.final.pdf')
  // The file arrives three times, twice in one drop and once in another, and must end up as one
  // entry.
  for (const files of [[file, file], [file]])
    fireEvent.drop(screen.getByRole('dialog'), { dataTransfer: { files } })
  // The date starts as today, so the missing type is what blocks the upload.
  expect(button('Upload').disabled).toBe(true)

  await userEvent.click(screen.getByLabelText(/Document type/))
  await userEvent.click(screen.getByRole('option', { name: 'Lab Report' }))
  fireEvent.change(screen.getByLabelText(/Investigation date/), { target: { value: '2024-03-05' } })
  await userEvent.click(screen.getByLabelText('Care context'))
  await userEvent.click(button('New care context'))
  // Escape abandons the typed name. The later call with "Review" shows that nothing of it is left,
  // and that spaces are trimmed.
  await userEvent.keyboard('Mistake{Escape}')
  await userEvent.click(button('New care context'))
  await userEvent.keyboard(' Review ')
  await userEvent.click(button('Out-patient'))
  await userEvent.click(screen.getByRole('option', { name: 'Day Care' }))
  await userEvent.click(button('Create and Add'))
  expect(createCase.mock.calls[0]![0].data).toMatchObject({ display_name: 'Review', type: 'DC' })
  // Neither Escape nor creating the care context may close the modal around it.
  expect(onClose).not.toHaveBeenCalled()

  await userEvent.click(button('Upload'))
  // The start of that day in local time, worked out as the modal does it.
  const documentDateMs = parseDateText('2024-03-05')
  expect(onUpload.mock.calls).toEqual([
    [[{ file, documentName: 'report.final', documentType: 'lr', documentDateMs, careContextId: 'visit' }]],
  ])
})
