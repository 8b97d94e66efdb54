/*
 * Renders TranscriptReader on a store that is reset before each test, with loadDocumentContent
 * mocked so that a test decides what a read does to the entry. Covers when the text is read, when
 * the language picker is disabled and which error panel appears.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useAppStore, type SessionDocument } from '@/core/store'
import { loadDocumentContent } from '@/features/note'
import { note, resetStore, setSession } from '../session.testing'
import { TranscriptReader } from './transcript-reader'

vi.mock('@/features/note', async (original) => ({
  ...(await original<object>()),
  loadDocumentContent: vi.fn(),
}))
const read = vi.mocked(loadDocumentContent)

function show(entry: Partial<SessionDocument>) {
  setSession({ phase: 'output', transcript: [note('t1', { document_type: 'transcript', ...entry })] })
  render(<TranscriptReader sessionId="s1" errorAction={null} />)
}

beforeEach(() => {
  resetStore()
  // By default a read resolves without storing anything, so the content stays null, which the
  // reader takes for a failure.
  read.mockReset().mockResolvedValue()
})
afterEach(cleanup)

it('reads an unreadable transcript once, and again only when the doctor asks', async () => {
  show({})
  const retry = await screen.findByRole('button', { name: 'Try again' })
  // The entry changes, but its key was already requested, so the reader's effect must not read it
  // again.
  await act(async () => useAppStore.getState().setSessionV2Document('s1', 't1', { get_url: 'fresh' }))
  expect(read).toHaveBeenCalledOnce()

  // This time the read stores text. Its tags must appear literally, since the reader renders plain
  // text.
  read.mockImplementation(async () =>
    useAppStore.getState().setSessionV2Document('s1', 't1', { content: 'Hb <b>9</b>' }),
  )
  fireEvent.click(retry)
  await screen.findByText('Hb <b>9</b>')
  expect(read).toHaveBeenCalledTimes(2)
})

it.each([
  [{ content: ' \n' }, 'Transcript is empty'],
  [{ status: 'failure', errors: [{ code: 'no_audio', message: '' }] }, 'no_audio'],
])('offers no translation of %j', (entry, text) => {
  show(entry)
  screen.getByText(text)
  expect(screen.getByLabelText('Output language')).toHaveProperty('disabled', true)
  expect(read).not.toHaveBeenCalled()
})

// Both cases have an errorAction and no entry, so mayRecordElsewhere alone picks the panel.
it.each([
  ['recording_started', 'This session was not ended'],
  ['commit', 'We could not process this session'],
])('does not call a recording that may still run elsewhere failed: %s', (user_status, title) => {
  setSession({ phase: 'output', user_status, transcript: [] })
  render(<TranscriptReader sessionId="s1" errorAction={{ label: 'Try again', onClick: () => {} }} />)
  screen.getByText(title)
})
