/*
 * Checks when the chat store writes to its storage, what survives a reload, and how it copes with
 * a storage that fails. Fake timers make the write delay exact, and session storage is emptied
 * before each test because the reload test passes data through it from one store to the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { chatOf, createAssistantStore } from './assistant-store'
import type { ChatMessage } from './types'

beforeEach(() => {
  sessionStorage.clear()
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

const message = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({
  id: content,
  role: 'user',
  content,
  isStored: true,
  ...more,
})

it('writes once, 200 ms after the first change, and at once when the page is hidden', () => {
  const setItem = vi.fn<(key: string, text: string) => void>()
  const storage = { getItem: () => null, setItem, removeItem: () => {} }
  const { store, connect, dispose } = createAssistantStore({ agentId: 'a', storage })
  // Changed before `connect`, so this must not cause a write even though 200 ms go by.
  store.setState({ sessionId: 's' })
  vi.advanceTimersByTime(200)
  connect()
  // Ten changes, 20 ms apart, take 200 ms. The last is made at 180 ms, so the single write at 200
  // ms already contains "chunk 9".
  for (let i = 0; i < 10; i++) {
    store.getState().addMessage(message(`chunk ${i}`))
    vi.advanceTimersByTime(20)
  }
  expect(setItem.mock.calls).toEqual([['vantri-store-a', expect.stringContaining('chunk 9')]])

  store.getState().addMessage(message('last words'))
  window.dispatchEvent(new Event('pagehide'))
  // Hiding the page has already written the last message, so disposing must not write it a third
  // time.
  dispose()
  expect(setItem).toHaveBeenCalledTimes(2)
})

it('restores the chat after a reload, with the names of its files and without tokens', () => {
  const before = createAssistantStore({ agentId: 'a' })
  before.connect()
  before.store.setState({
    sessionId: 's',
    connectionStatus: 'connected',
    sessToken: 'secret',
    isStreaming: true,
  })
  before.store
    .getState()
    .addMessage(message('Read', { files: [new File(['abc'], 'lab.pdf', { type: 'application/pdf' })] }))
  before.dispose()

  const state = createAssistantStore({ agentId: 'a' }).store.getState()
  expect(state).toMatchObject({
    sessionId: 's',
    connectionStatus: 'connecting',
    sessToken: '',
    isStreaming: false,
  })
  expect(chatOf(state)[0]?.files).toEqual([{ name: 'lab.pdf', type: 'application/pdf', size: 3 }])
})

it('keeps working in memory when the storage is broken', async () => {
  const storage = {
    getItem: async () => '{not json',
    setItem: () => Promise.reject(new Error('Full')),
    removeItem: () => {},
  }
  const { store, connect, dispose } = createAssistantStore({ agentId: 'a', storage })
  connect()
  // A plain object inherits a property with this name, so a careless lookup would find a function
  // instead of an empty chat.
  store.getState().addMessage(message('kept'), 'constructor')
  await vi.runAllTimersAsync()
  dispose()
  expect(chatOf(store.getState(), 'constructor')).toHaveLength(1)
})
