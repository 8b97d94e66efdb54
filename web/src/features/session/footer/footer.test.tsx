/*
 * Tests the footer from its rules up to its buttons: when a note counts as published or printable,
 * which notes are named before a visit ends, and what the status label, the copy button and the
 * print popover do. The first tests call the functions of the footer config on notes and on the
 * store; the later ones render components and press their buttons. The store, the clipboard spy
 * and the rendered page are shared by the tests, so they are reset after each one.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { renderPage, watchToasts } from '@/core/stand-ins.testing'
import { useAppStore, type SessionDocument } from '@/core/store'
import { note, resetStore, setSession } from '../session.testing'
import type { SessionTabs } from '../tabs/use-session-tabs'
import type { TabViews } from '../workspace/use-save-on-tab-change'
import { CopyAllButton } from './copy-all-button'
import { noteStateOf, unpublishedNotesOfVisit } from './footer-config'
import { PrintModePopover } from './print-mode-popover'
import { SessionFooter } from './session-footer'
import { WorkspaceFooter } from './workspace-footer'

// Unmounts first, so that no component is left on the page to react to the reset of the store.
afterEach(() => {
  cleanup()
  resetStore()
  vi.restoreAllMocks()
})

/**
 * The publish time is in milliseconds here and in seconds in `outdated`, yet both are expected as
 * 1_770_000_010. The save is ten seconds later than the publish, and the note must still count as
 * published.
 */
const published: Partial<SessionDocument> = {
  publish: { emr_webhook: { status: 'success', updated_at: 1_770_000_010_000 } },
  // By a clock that is ahead of the service's
  last_saved_at: 1_770_000_020,
}
const outdated = { publish: { emr_webhook: { status: 'outdated', published_at: 1_770_000_010 } } }

// Only the listed fields are compared. In the last row the stored text is empty, but typing has
// begun, so the note counts as having content.
it.each([
  [published, 'synced', { isPublished: true, isPrintable: true, publishedAt: 1_770_000_010 }],
  [published, 'typing', { isPublished: false, isPrintable: false }],
  [published, 'error', { isPublished: false, isPrintable: false }],
  [outdated, 'synced', { isPublished: false, isPrintable: false, publishedAt: 1_770_000_010 }],
  [{ content: '' }, 'idle', { hasContent: false }],
  [{ content: '' }, 'typing', { hasContent: true }],
] as const)('the note %j in the state %s is %j', (fields, saveStatus, expected) => {
  expect(noteStateOf(note('n1', fields), saveStatus, 'ready')).toMatchObject(expected)
})

// Without any publish only the generated note, of type "custom", is named. An outdated note is
// named whatever its type, and one published generated note is enough to leave out the other.
it.each([
  ['generated notes', ['custom', {}], ['notes', {}], 'Note 1'],
  [
    'a note that was corrected since its publish',
    ['custom', outdated],
    ['notes', outdated],
    'Note 1, Note 2',
  ],
  ['none beside a published generated one', ['custom', {}], ['custom', published], ''],
] as const)('names as unpublished when a visit ends: %s', (_, first, second, names) => {
  const documents = [first, second].map(([document_type, fields], index) =>
    note(`Note ${index + 1}`, { ...fields, document_type, content: 'Pain' }),
  )
  setSession({ documents })
  expect(unpublishedNotesOfVisit(useAppStore.getState(), 's1')).toBe(names)
})

// All three sessions have the appointment "a1". The first drops out as published and the third has
// another patient, so only the second is left, with its time because it is not the current
// session.
it('also names those that were written before an X-ray, but not those of a relative on the same card', () => {
  const additional_data = { a_id: 'a1' }
  const visitOf = (oid: string, created_at: string, name: string) => ({
    additional_data,
    patient_details: { oid, username: oid, age: 40, biologicalSex: 'F' },
    created_at,
    documents: [note(name, { content: 'Pain', document_type: 'custom' })],
  })
  const { setSessionV2Content } = useAppStore.getState()
  setSession({ ...visitOf('ravi', '2026-12-29T10:00:00', 'X-ray'), documents: [note('X-ray', published)] })
  setSessionV2Content('s2', visitOf('ravi', '2026-12-29T09:05:00', 'Clinical Notes'))
  setSessionV2Content('s3', visitOf('meera', '2026-12-29T09:30:00', 'Clinical Notes'))
  expect(unpublishedNotesOfVisit(useAppStore.getState(), 's1')).toBe('Clinical Notes of 9:05 AM')
})

// The record outweighs the failed request: a note that is known to be published must not be
// reported as failed.
it.each([
  [true, 'Published'],
  [false, 'Failed to publish'],
])('after a failed publish of a note that is in the record (%s) says "%s"', (isPublished, label) => {
  const publishing = {
    onReviewPublish() {},
    disabled: false,
    publishedAt: undefined,
    status: 'failed',
  } as const
  renderPage(<SessionFooter config={{ buttons: [], reviewPublish: { ...publishing, isPublished } }} />)
  expect(screen.getByRole('status').textContent).toBe(label)
})

it('says "Copied" only when the clipboard write succeeded, and until the note is edited', async () => {
  const toasts = watchToasts()
  // The first click is refused and the second succeeds, so one button goes through both outcomes.
  vi.spyOn(getPlatform().clipboard, 'writeText')
    .mockRejectedValueOnce(new Error('Denied'))
    .mockResolvedValue()
  const { rerender } = render(<CopyAllButton getText={() => 'Rest'} disabled={false} />)
  fireEvent.click(screen.getByRole('button'))
  await vi.waitFor(() => expect(toasts).toHaveLength(1))
  fireEvent.click(screen.getByRole('button', { name: 'Copy all' }))
  await screen.findByRole('button', { name: 'Copied' })
  // Here isEdited goes from undefined to true, which must bring the label back without waiting for
  // the five seconds to pass.
  rerender(<CopyAllButton getText={() => 'Rest well'} disabled={false} isEdited />)
  screen.getByRole('button', { name: 'Copy all' })
})

it('prints only once when it is pressed again before the print dialog opens', async () => {
  // This promise never settles, so the popover stays in its preparing state and the second press
  // meets the guard.
  const onPrint = vi.fn(() => new Promise<void>(() => {}))
  renderPage(<PrintModePopover disabled={false} onPrint={onPrint} />)
  const button = await screen.findByRole('button', { name: 'Print' })
  fireEvent.click(button)
  fireEvent.click(await screen.findByText('Print standard'))
  fireEvent.click(button)
  expect(screen.queryByText('Print standard')).toBeNull()
  expect(onPrint).toHaveBeenCalledOnce()
})

it('never copies the stored text of a note that the doctor has just emptied', async () => {
  const writeText = vi.spyOn(getPlatform().clipboard, 'writeText').mockResolvedValue()
  const store = useAppStore.getState()
  store.setSessionV2Content('s1', { documents: [note('n1', { content: 'Warfarin 5 mg' })] })
  // Typing keeps the copy button enabled although the editor is empty. The click therefore reaches
  // the choice of text, which must not fall back to the stored "Warfarin 5 mg".
  store.setDocSaveStatus('s1', 'n1', 'typing')
  const tabs = { activeTab: 'n1', tabs: [], streamDocIds: new Map() } as unknown as SessionTabs
  const views = { notes: new Map([['n1', { getMarkdown: () => '' }]]) } as unknown as TabViews
  renderPage(<WorkspaceFooter sessionId="s1" mode="document" tabs={tabs} views={views} />)
  fireEvent.click(await screen.findByRole('button', { name: 'Copy all' }))
  expect(writeText).not.toHaveBeenCalled()
})
