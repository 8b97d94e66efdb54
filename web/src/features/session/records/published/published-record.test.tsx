import { act, fireEvent, screen, waitFor } from '@testing-library/react'
import type { Editor, JSONContent } from '@tiptap/core'
import { expect, it, vi } from 'vitest'
import { sampleRecordIds } from '@services/sample/records/index.ts'
import { connectStandIns, renderPage } from '@/core/stand-ins.testing'
import { useAppStore } from '@/core/store'
import { toast } from '@/core/ui'
import { sectionOf } from '@/features/editor/blocks/blocks.testing'
import { configureSDK } from '@/features/recording/engine'
import type { ScribeCopyState } from '@/features/records/kit'
import { fakeClient, record } from '@/features/records/view/view.testing'
import { note, setSession } from '../../session.testing'
import { RecordsTab } from '../records-tab'
import { loadPublishedRecord } from './load-published-record'
import { PublishedRecordViewer } from './published-record-viewer'
import { wrapLooseBlocks } from './wrap-loose-blocks'

it('wraps loose blocks in sections, also a clinical table that has no text', () => {
  const text = (type: string, words: string) => ({ type, content: [{ type: 'text', text: words }] })
  const section = sectionOf('MEDICATION_TABLE', { rows: [{ drug_name: 'Amlodipine' }] })
  const blank = { type: 'paragraph' }
  const content = [
    blank,
    text('heading', 'Plan'),
    text('paragraph', 'Rest'),
    section,
    blank,
    section,
    section.content![0]!,
  ]
  // The first group is blank, Plan and Rest, starting at 0: the blank is dropped, the heading
  // becomes the name, and Rest stays as content. The blank between the two sections has no
  // markdown, so it yields nothing. The last table stands at index 6, hence `loose:6`, while its
  // order is 3 because three sections precede it in the result.
  expect(wrapLooseBlocks({ type: 'doc', content }).content).toMatchObject([
    { attrs: { sectionKey: 'loose:0', displayName: 'Plan' }, content: [text('paragraph', 'Rest')] },
    section,
    section,
    { attrs: { sectionKey: 'loose:6', displayName: 'Additional notes', order: 3 }, content: section.content },
  ])
})

it('requests a missing note at most once a minute, and again after it was published', async () => {
  const services = await connectStandIns()
  configureSDK()
  // Both rounds give the same reason, but the second must come from what the first one left
  // behind, since only one request is logged.
  for (let time = 0; time < 2; time++)
    expect(await loadPublishedRecord('gone')).toMatchObject({ reason: 'not_found' })
  const requests = () => services.log.filter(({ path }) => path.includes('/gone')).length
  expect(requests()).toBe(1)
  // A successful publish in the session's documents lifts the one-minute wait for this id, so the
  // next load makes request number two.
  setSession({ documents: [note('gone', { publish: { emr_webhook: { status: 'success' } } })] })
  await loadPublishedRecord('gone')
  expect(requests()).toBe(2)
})

it('copies the selected sections, keeps them after a cancel, and reloads when the note is published again', async () => {
  const services = await connectStandIns()
  configureSDK()
  const documentId = sampleRecordIds.publishedNote
  const reported = vi.fn<(state: ScribeCopyState | null) => void>()
  // Reads the newest report each time, because a `copy` kept from an earlier report could act on
  // an outdated selection.
  const state = () => reported.mock.lastCall![0]!
  const onCopy = vi
    .fn<(sections: JSONContent[]) => Promise<boolean>>()
    .mockResolvedValueOnce(false)
    .mockResolvedValue(true)
  renderPage(
    <PublishedRecordViewer
      sessionId="s1"
      documentId={documentId}
      setCopyState={reported}
      onCopySections={onCopy}
    />,
  )

  const advice = await screen.findByRole('checkbox', { name: /Advice/ })
  act(() => advice.click())
  // Round one copies Advice, but `onCopy` resolves to false, so the selection stays at 1. Round
  // two copies it again, resolves to true and clears the selection to 0. Round three has nothing
  // selected and therefore copies all four sections, which gives the lengths 1, 1 and 4.
  for (const selectedCount of [1, 0, 0]) {
    await act(() => state().copy())
    expect(state()).toMatchObject({ selectedCount, total: 4 })
  }
  expect(onCopy.mock.calls.map(([sections]) => sections.length)).toEqual([1, 1, 4])

  // The viewer stays mounted here, so the second request can only come from its reaction to the
  // changed publish state.
  act(() =>
    setSession({ documents: [note(documentId, { publish: { emr_webhook: { status: 'success' } } })] }),
  )
  await waitFor(() => expect(services.log.filter(({ path }) => path.includes(documentId))).toHaveLength(2))
})

it('dates the vitals that are copied with the keyboard, and keeps dates that have passed', async () => {
  const services = await connectStandIns()
  configureSDK()
  const content = [
    sectionOf('VITAL_TABLE', { rows: [{ vital_name: 'Pulse', value: '88' }] }),
    sectionOf('LAB_INVESTIGATIONS', { rows: [{ test_name: 'CBC', test_on: '12 Nov 25' }] }),
  ]
  const data = { document_id: 'old', tiptap_json: { type: 'doc', content }, published_at: 1 }
  // With status 200 this simply answers the path with the given body.
  services.fail({ path: '/documents/old', status: 200, body: { data } })
  renderPage(<PublishedRecordViewer sessionId="s1" documentId="old" date="29 Oct 25" />)
  await screen.findByText('Pulse')
  // Tiptap keeps its editor on the DOM element, which gives access to the real clipboard
  // serializer without a clipboard in the test.
  const { editor } = document.querySelector('.ProseMirror') as HTMLElement & { editor: Editor }
  const { text } = editor.view.serializeForClipboard(editor.state.doc.slice(0))
  // The pulse row has no date of its own and takes the record's, 29 Oct 25. The lab row keeps its
  // 12 Nov 25. A dot stops at a line break, so the first date must stand on the pulse's line,
  // while `[^]*` may cross lines to reach the second.
  expect(text).toMatch(/Pulse \| 88 \|.*\| 29 Oct 25 \|[^]*12 Nov 25/)
})

it('lists the records again when the doctor returns to them, and after an outage, with linked registrations', async () => {
  const services = await connectStandIns()
  services.fail({ path: '/patient/p1', status: 200, body: { extras: { link: ['p2'] } } })
  const { listDocuments } = fakeClient([record('lab', 5)])
  const warning = vi.spyOn(toast, 'warning')
  setSession({ patient_details: { oid: 'p1', username: 'Ravi', age: 46, biologicalSex: 'M' } })
  useAppStore.setState({ loggedInUserDetails: { 'b-id': 'b1' }, workspaceID: 'b1' })
  renderPage(<RecordsTab sessionId="s1" />)
  const linked: unknown = expect.objectContaining({ linkedPatientIds: ['p2'] })
  // The link arrives with the patient's profile, so the calls are cleared only after one has
  // carried it.
  await waitFor(() => expect(listDocuments).toHaveBeenLastCalledWith(linked))
  listDocuments.mockClear()
  listDocuments.mockRejectedValue(new Error('Offline'))
  // Fake timers must be in place before the tab becomes active, or the delays between retries
  // would run on the real clock.
  vi.useFakeTimers()
  act(() => void useAppStore.setState({ isRecordsTabActive: true }))
  expect(listDocuments).toHaveBeenCalledExactlyOnceWith(linked)
  for (let absence = 0; absence < 2; absence++) {
    await act(() => vi.advanceTimersByTimeAsync(60_000))
    window.dispatchEvent(new Event('focus'))
  }
  // The retries of the earlier visits have ended
  await act(() => vi.advanceTimersByTimeAsync(5000))
  // Only the last visit's retries should still be running. A minute has room for several attempts
  // at 10 seconds each, so exactly one call shows both that no earlier loop survived and that the
  // remaining one stopped at its first success.
  listDocuments.mockClear()
  listDocuments.mockResolvedValue([])
  await act(() => vi.advanceTimersByTimeAsync(60_000))
  vi.useRealTimers()
  expect(listDocuments).toHaveBeenCalledTimes(1)
  const [text, { id }] = warning.mock.lastCall as [string, { id: string }]
  expect([text, id]).toEqual([expect.stringContaining('Newer reports may be missing'), 'stale-records'])
})

it('looks for records again when a doctor who was shown none clicks on the patient', async () => {
  await connectStandIns()
  const { listDocuments } = fakeClient()
  setSession({ patient_details: { oid: 'p1', username: 'Ravi', age: 46, biologicalSex: 'M' } })
  // The tab has to be active, because the click listener exists only while it is.
  useAppStore.setState({
    loggedInUserDetails: { 'b-id': 'b1' },
    workspaceID: 'b1',
    isRecordsTabActive: true,
  })
  renderPage(<RecordsTab sessionId="s1" />)
  await screen.findByText('No records found')
  // Forgets the calls made on mounting, so that the one counted below belongs to the click.
  listDocuments.mockClear()
  fireEvent.click(document.body)
  expect(listDocuments).toHaveBeenCalledTimes(1)
})
