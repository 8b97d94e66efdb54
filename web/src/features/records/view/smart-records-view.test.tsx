/*
 * Renders the records view against a fake client and drives it by roles and visible text, as a
 * user would. Client answers are queued per call, so the order of the `Once` mocks has to follow
 * the order in which the loaders ask. `renderView` mounts the whole view, whereas the deletion
 * test renders its dialog alone, with its own client and store.
 */
import { act, fireEvent, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { samplePrescription } from '@services/sample/records/prescription.ts'
import type { MedicalRecord } from '../client'
import { toRecordView } from '../kit'
import { renderInKit } from '../kit/kit.testing'
import { DeleteRecordDialog } from './delete-record-dialog'
import type { SmartRecordsViewProps } from './view-props'
import { careContext, fakeClient, grouped, record, renderView } from './view.testing'

const press = async (name: string | RegExp) => userEvent.click(await screen.findByRole('button', { name }))
const sidebarText = () => screen.getByRole('navigation').textContent
const panel = (name: string) => screen.findByRole('region', { name })
/**
 * The second argument is a day in March 2025: `record('lab', 5)` appears below as 05 Mar 25. A
 * higher day therefore means a newer record.
 */
const scan = record('scan', 1, { document_type: 'sc' })

/**
 * Gives a promise that the test settles by hand, to place other events before a response. The
 * executor runs at once, so `release` is set before it is returned, and `act` flushes the React
 * updates that follow the release.
 */
function held<T>() {
  let release!: (value: T) => void
  const promise = new Promise<T>((resolve) => (release = resolve))
  return { promise, release: (value: T) => act(async () => release(value)) }
}

describe('loading', () => {
  it('offers a retry when nothing could be loaded, and then opens the newest entry', async () => {
    const client = fakeClient([scan, record('lab', 5, { cases: ['Review'] })], [careContext('Review')])
    client.listDocuments.mockRejectedValueOnce(new Error('Down'))
    // A failed load is followed by a regroup from the cache; the empty answer serves that call, so
    // the retry gets the fake's full list.
    client.groupCollectionItems.mockRejectedValueOnce(new Error('Down')).mockResolvedValueOnce([])
    renderView()
    await press('Retry')
    expect((await panel('Review')).textContent).toContain('Updated 05 Mar 25 · 1 record')
    await press(/^Lab Report.*5 Mar 25/)
    await screen.findByText('No preview available for this record.')
    await press('Back')
    await panel('Review')
  })

  it('tries a failed record again from its row and by a refresh, and reports a failed refresh', async () => {
    const client = fakeClient([scan])
    // The first failure meets the automatic opening, the second the click on the row. The refresh
    // makes a third call, which gets the fake's usual answer.
    client.describeDocument.mockRejectedValueOnce(new Error('Down')).mockRejectedValueOnce(new Error('Down'))
    client.refreshDocumentSource.mockRejectedValueOnce(new Error('Down'))
    const onToast = vi.fn()
    renderView({ onToast })
    await screen.findByText('Failed to load document preview.')
    await press(/Scan/)
    await screen.findByText('Failed to load document preview.')
    expect(client.describeDocument).toHaveBeenCalledTimes(2)
    await press('Refresh records')
    await screen.findByText('No preview available for this record.')
    await waitFor(() =>
      expect(onToast).toHaveBeenCalledWith("Couldn't refresh the records. Please try again.", 'error'),
    )
  })

  it('keeps nothing of the previous patient open', async () => {
    fakeClient([scan])
    const { showPatient } = renderView()
    await panel('Scan')
    showPatient('p2')
    expect(screen.queryByText('Scan')).toBeNull()
    await screen.findByText('No records found')
  })

  it('opens the newest of the cached list, and then the report that has just arrived, while the list still loads', async () => {
    // A care context without records. Once something has been opened, auto-open skips such a row
    // and takes the first one with records.
    const visitOfToday = { id: 'Visit', item: { created_at: 1_800_000_000 } }
    const client = fakeClient([scan, record('lab', 5)])
    let show!: (groups: ReturnType<typeof grouped>) => void
    // Holding on to `onStale` lets the test play the cache's part. The returned promise never
    // settles, so the status stays at `stale`, in which new groups may still change what is open.
    client.groupCollectionItems.mockImplementationOnce(({ onStale }) => {
      show = onStale!
      return new Promise(() => {})
    })
    renderView()
    act(() => show(grouped([scan])))
    await panel('Scan')
    act(() => show(grouped([scan, record('lab', 5)], [visitOfToday])))
    await panel('Lab Report')
  })

  it('opens a newer report of another registration of the patient, which is known only later', async () => {
    fakeClient([scan, record('lab', 5, { patient_id: 'p2' })])
    const { showPatient } = renderView()
    await panel('Scan')
    // Linking `p2` lets auto-open act again after it had finished, and the report of day 5 is
    // newer than the open scan of day 1.
    showPatient('p1', ['p2'])
    await panel('Lab Report')
  })

  it('leaves a record that was deleted elsewhere', async () => {
    const client = fakeClient([scan, record('lab', 5)])
    renderView()
    await panel('Lab Report')
    // The cache loses the lab report, which is open. The pane falls back to its empty state and
    // not to the scan.
    client.listLocalDocuments.mockResolvedValue([scan])
    await press('Refresh records')
    await screen.findByText('Select a record')
  })

  it('keeps the linked patients’ records through a superseded load and a refresh', async () => {
    const client = fakeClient([scan, record('bill', 9, { document_type: 'iv', patient_id: 'p2' })])
    const first = held<MedicalRecord[]>()
    client.listDocuments.mockReturnValueOnce(first.promise)
    renderView().showPatient('p1', ['p2'])
    await panel('Invoice')
    // This answer belongs to the load that the change of linked patients replaced. Were it
    // applied, its single record would remove the invoice from the list.
    await first.release([scan])
    await press('Refresh records')
    await waitFor(() => expect(client.listLocalDocuments).toHaveBeenCalled())
    await panel('Invoice')
  })

  it('shows either the list or the record where there is no room for both', async () => {
    // 350 is less than the 448 px that the view needs for both parts. The spy sits on the
    // prototype, so it is restored for the sake of later tests.
    const width = vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(350)
    onTestFinished(() => width.mockRestore())
    fakeClient([scan, record('lab', 5)])
    renderView()
    await panel('Lab Report')
    await press('Expand sidebar')
    await press(/Scan/)
    await panel('Scan')
    await screen.findByRole('button', { name: 'Expand sidebar' })
  })

  it('keeps a filter that was set during a load', async () => {
    const records = [scan, record('lab', 5)]
    const client = fakeClient(records)
    renderView()
    await panel('Lab Report')
    const load = held<ReturnType<typeof grouped>>()
    client.groupCollectionItems.mockReturnValueOnce(load.promise)
    for (const name of ['Refresh records', 'Filter', 'Type: All']) await press(name)
    await userEvent.click(screen.getByRole('option', { name: 'Scan' }))
    await press('Apply')
    // The answer holds both records, since it was asked for without a filter. The loader sees that
    // the filter key has changed and regroups instead of showing it.
    await load.release(grouped(records))
    expect(sidebarText()).toContain('1 record')
    expect(sidebarText()).not.toContain('Lab Report')
    await press('Remove Scan')
    await waitFor(() => expect(sidebarText()).toContain('Lab Report'))
  })
})

it('counts the records of a care context that a search leaves out', async () => {
  const cases = ['Review']
  fakeClient([{ ...scan, cases }, record('lab', 5, { cases })], [careContext('Review')])
  renderView()
  await panel('Review')
  await userEvent.type(screen.getByRole('textbox', { name: 'Search records' }), 'scan')
  await waitFor(() => expect(sidebarText()).toContain('1 of 2 records match'))
})

it('moves through the rows with the arrow keys, past an empty care context', async () => {
  // Day 3 lies between the lab report of day 5 and the scan of day 1, which puts this row between
  // theirs.
  const empty = { id: 'Empty', item: { display_name: 'Empty', created_at: record('', 3).upload_date } }
  fakeClient([scan, record('lab', 5)], [empty])
  renderView()
  ;(await screen.findByRole('button', { name: /Lab Report/ })).focus()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}')
  await panel('Scan')
})

describe('a structured record', () => {
  const fhir = { bundle: samplePrescription(new Date(2025, 2, 1, 12)) }

  it('hands over the selected sections, and keeps the selection unless they were copied', async () => {
    fakeClient([scan]).describeDocument.mockResolvedValue({ fhir })
    const onCopy = vi
      .fn<Required<SmartRecordsViewProps>['onCopyPrescriptionSections']>()
      .mockReturnValueOnce(false)
    const onAddToContext = vi.fn()
    renderView({ onCopyPrescriptionSections: onCopy, onAddToContext })
    await userEvent.click(await screen.findByText('Keep salt under 5 g a day'))
    await userEvent.click(screen.getByRole('checkbox', { name: 'Select Vitals' }))
    // The first copy returns false, so the two sections stay ticked and the same button can be
    // found again. The second returns undefined, which counts as copied and clears the selection,
    // so the button then offers all sections.
    for (const name of ['Copy 2 sections to note', 'Copy 2 sections to note', 'Copy all sections to note'])
      await press(name)
    const keys = onCopy.mock.calls.map(([sections]) => sections.map(({ key }) => key))
    expect(keys[1]).toEqual(['vitals', 'advice'])
    expect(keys[2]).toHaveLength(17)
    await press('Copy Vitals section')
    expect(await navigator.clipboard.readText()).toMatch(/^Vitals \(01 Mar 2025\)\n.*148\/92/)
    await press('Attach entire record to context')
    expect(onAddToContext).toHaveBeenCalledWith([
      { documentId: 'scan', visitId: 'scan', name: 'Scan · 01 Mar 2025' },
    ])
  })

  it('shows a published note’s sections when the host cannot show the note', async () => {
    fakeClient([{ ...scan, source: 'scribe' }]).describeDocument.mockResolvedValue({ fhir })
    renderView({
      renderScribeDocument: ({ onUnavailable }) => <button onClick={() => onUnavailable()}>Fail</button>,
    })
    await press('Fail')
    await screen.findByText('01 Mar 2025 · 17 sections')
    expect(screen.queryByRole('checkbox')).toBeNull()
  })

  it('has the date of the list if its bundle has none, and shows no images and unsafe links', async () => {
    // As Markdown, the two asterisks would turn `5 mg, 3` into emphasis and vanish, which would
    // change the doses.
    const valueString =
      '2*5 mg, 3*2 mg ![x](https://a.test/x.png) [Bad](javascript:alert) [App](irc://a) [Good](https://a.test)'
    const resource = {
      resourceType: 'Observation',
      category: [{ coding: [{ code: 'survey' }] }],
      valueString,
    }
    fakeClient([scan]).describeDocument.mockResolvedValue({ fhir: { bundle: { entry: [{ resource }] } } })
    renderView()
    const text = await screen.findByText(/2\*5 mg, 3\*2 mg/)
    // An image has no `href` and would add a null to the list, so one comparison covers images as
    // well as links.
    expect([...text.querySelectorAll('a, img')].map((link) => link.getAttribute('href'))).toEqual([
      'https://a.test',
    ])
    screen.getByText(/^\d\d Mar 25 · 1 section$/)
  })
})

it('copies the newest readings with their own units, from the record’s own patient, including unrendered rows', async () => {
  const client = fakeClient([record('lab', 5, { is_smart: true, patient_id: 'p2' })])
  const verified = Array.from({ length: 40 }, (_, index) => ({
    name: `Test ${index}`,
    nalvo_id: `t${index}`,
    value: '1',
    unit: 'g/dL',
  }))
  client.getSmartReport.mockResolvedValue({ verified })
  // Values rise with the date: day 4 has 40, day 1 has 10. The unit of the trend differs from that
  // of the report, so a mixed-up unit shows.
  const vitals_info = [1, 2, 3, 4].map((date) => ({ date, val: date * 10, display_time: `Day ${date}` }))
  client.getParameterTrend.mockResolvedValue({ unit: 'g/L', vitals_info })
  const onCopyToNote = vi.fn<Required<SmartRecordsViewProps>['onCopyToNote']>()
  renderView({ onCopyToNote }, ['p2'])

  const row = await screen.findByRole('row', { name: /Test 0/ })
  expect((await within(row).findByText('40')).parentElement?.textContent).toBe('40 g/L')
  expect(screen.queryByText('Test 39')).toBeNull()
  await userEvent.click(within(row).getByText('Day 4'))
  await press('View Test 1 history')
  await press('Back')
  await screen.findByText('1 of 40 selected')
  await userEvent.click(screen.getByRole('checkbox', { name: 'Select all' }))
  await press('Copy all readings')
  await screen.findByText('0 of 40 selected')
  // Index 39 is the last of the 40 lines. It has the report's own value first, then the three
  // newest of the four earlier readings, so the 10 of day 1 is left out.
  expect(onCopyToNote.mock.lastCall![0].split('\n')[39]).toBe(
    'Test 39: 1 g/dL (05 Mar 25), 40 g/L (Day 4), 30 g/L (Day 3), 20 g/L (Day 2)',
  )
  // 40 calls for 40 tests: neither the history nor the copying asked again.
  expect(client.getParameterTrend.mock.calls.map(([{ patientId }]) => patientId)).toEqual(
    Array(40).fill('p2'),
  )
})

it('says so if earlier readings could not be loaded, and tries again', async () => {
  const client = fakeClient([record('hiv', 5, { is_smart: true })])
  const verified = [{ name: 'HIV antibodies', nalvo_id: 'hiv', value: 'Negative' }]
  client.getSmartReport.mockResolvedValue({ verified })
  client.getParameterTrend.mockResolvedValue({ vitals_info: [{ val_string: 'Positive' }] })
  // A `Once` answer goes before the standing one, so the first call fails although it was set
  // last.
  client.getParameterTrend.mockRejectedValueOnce(new Error('Down'))
  renderView()
  await screen.findByText("Couldn't load")
  await press('Refresh records')
  await screen.findByText('Positive')
})

it('deletes once for two quick clicks, and keeps the dialog after a failure', async () => {
  vi.spyOn(console, 'error').mockImplementationOnce(() => {})
  const deleteDocument = vi.fn().mockRejectedValueOnce(new Error('Refused'))
  const onDeleted = vi.fn()
  const dialog = (
    <DeleteRecordDialog recordId="scan" container={null} onDeleted={onDeleted} onCancel={vi.fn()} />
  )
  const { store } = renderInKit(dialog, { client: { deleteDocument }, records: [scan] })
  await press('Delete')
  expect(store.getState().records.byId.get('scan')).toEqual(toRecordView(scan))
  const button = await screen.findByRole('button', { name: 'Delete' })
  // Both clicks happen in one `act`, before React renders again, so a button that is disabled by a
  // render would not stop the second.
  act(() => [button, button].forEach((same) => fireEvent.click(same)))
  await waitFor(() => expect(onDeleted).toHaveBeenCalledOnce())
  // Two calls in all: the refused one and a single one for the double click.
  expect([deleteDocument.mock.calls.length, store.getState().records.ids]).toEqual([2, []])
})
