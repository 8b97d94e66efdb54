/*
 * Tests what passes between a scribe session and its chat: when the bridge is ready, what a new
 * chat is told, and how the conversation id is saved. The real app and panel stores are used and
 * reset before each test. Gates hold asynchronous work open, so that a test can act at a chosen
 * moment in the middle of it.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { sessionOf, useAppStore, type SessionContent, type SessionDocument } from '@/core/store'
import { gate } from '@/features/agent/platform.testing'
import { fetchDocumentMarkdown } from '@/features/note'
import { scribeService, whenCreated } from '@/features/recording/engine'
import { askAiPanelStore } from '../panel-store'
import { buildContextSnapshot } from './context-snapshot'
import { saveConversationId } from '../conversation-id'
import { useAskAiBridge } from './use-ask-ai-bridge'

// With `spy`, the modules keep their real behaviour, and a test replaces just the functions it
// needs.
vi.mock('@/features/note', { spy: true })
vi.mock('@/features/recording/engine', { spy: true })

beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState())
  askAiPanelStore.getState().close()
})
afterEach(() => vi.resetAllMocks())

const store = useAppStore.getState
/**
 * By default a document is finished but has null content, which is the state that makes the hook
 * load it.
 */
const document = (document_id: string, more?: Partial<SessionDocument>) =>
  ({ document_id, document_name: '', status: 'success', content: null, lang: '', ...more }) as SessionDocument

it('is ready once the session and its documents have loaded, and keeps a save made during a read', async () => {
  const read = gate()
  // The reads wait at the gate, so the save below is certain to land before any of them returns.
  vi.mocked(fetchDocumentMarkdown).mockImplementation(async (_, id) => {
    await read.opened
    return id === 'unreadable' ? null : 'as stored'
  })
  store().setSessionV2Content('s', {})
  store().setSessionV2Ui('s', { loading: true })
  const { result } = renderHook(() => useAskAiBridge('s'))
  expect(result.current.isReady).toBe(false)

  act(() => {
    store().setSessionV2Content('s', {
      documents: ['plain', 'edited', 'unreadable'].map((id) => document(id)),
    })
    store().setSessionV2Ui('s', { loading: false })
  })
  // The panel is still closed, and a closed panel loads nothing.
  expect(fetchDocumentMarkdown).not.toHaveBeenCalled()
  act(() => askAiPanelStore.getState().open())
  act(() => store().setSessionV2Document('s', 'edited', { content: 'just saved' }))
  expect(result.current.isReady).toBe(false)
  read.open()
  await waitFor(() => expect(result.current.isReady).toBe(true))

  // The late read of `edited` does not overwrite the save, and `unreadable` stays null without
  // holding back readiness.
  expect(sessionOf('s')?.documents.map(({ content }) => content)).toEqual(['as stored', 'just saved', null])
  // One read for each document, although the store changed in between and the effect ran again.
  expect(fetchDocumentMarkdown).toHaveBeenCalledTimes(3)
})

// The second row has a session still in processing, whose transcript is withheld, and an open tab
// that is not among the readable notes.
it.each([
  [{ phase: 'output', user_status: 'commit' }, 'note', 'I have a cough.', 'note'],
  [{ phase: 'processing', user_status: 'commit' }, 'records', null, null],
] as [Partial<SessionContent>, string, string | null, string | null][])(
  'describes a session in %j to a new chat',
  (state, selected_tab, transcript, active_note_id) => {
    // The transcript is expected without its outer whitespace. The note's content must not appear
    // in the result.
    store().setSessionV2Content('s', {
      ...state,
      transcript: [document('t', { content: ' I have a cough.\n' })],
      documents: [document('note', { content: 'left to the tools' })],
    })
    store().setSessionV2Ui('s', { selected_tab })
    expect(buildContextSnapshot('s')).toEqual({
      session_id: 's',
      patient: null,
      transcript,
      active_note_id,
      notes: [
        { id: 'context', name: 'Session Context', kind: 'context', access: 'read' },
        { id: 'transcript', name: 'Transcript', kind: 'transcript', access: 'read' },
        { id: 'note', name: 'Note', kind: 'note', access: 'write' },
      ],
    })
  },
)

it('saves a conversation id when the server has the session, and retries until that has worked', async () => {
  // Fake timers let the wait before the retry pass at once.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const creation = gate()
  vi.mocked(whenCreated).mockImplementation((id) => creation.opened.then(() => id))
  const save = vi
    .spyOn(scribeService, 'setConversationId')
    .mockResolvedValueOnce({ success: false } as never)
    .mockResolvedValue({ success: true } as never)
  store().setSessionV2Content('s', {})
  const saving = saveConversationId('s', 'chat')
  // This repeated call has to resolve while the first still waits for the session to be created;
  // otherwise the test would hang here, as the gate opens later.
  await saveConversationId('s', 'chat')
  // The id is in the store at once, but nothing has been sent to the server.
  expect([sessionOf('s')?.conversation_id, save.mock.calls]).toEqual(['chat', []])
  creation.open()
  await vi.runAllTimersAsync()
  await saving
  // The first call is answered with a failure and the second with success. The repeated save added
  // no call of its own.
  expect(save.mock.calls).toEqual([
    ['s', 'chat'],
    ['s', 'chat'],
  ])
})
