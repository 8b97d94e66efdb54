import { expect, onTestFinished, vi } from 'vitest'
import { eventually, startAgentPlatform } from '@/features/agent/platform.testing'
import type { ReplyScript } from '@services/agent/turn.ts'
import { createAssistantController, type AssistantOptions } from './controller'
import { chatOf, createAssistantStore } from './store/assistant-store'

export const saying =
  (text: string): ReplyScript =>
  (turn) =>
    turn.say(text)

/** Begins a reply that never ends. */
export const stallingAfter =
  (text: string): ReplyScript =>
  (turn) => {
    turn.say(text)
    return turn.stall()
  }

/** A stand-in platform, and a fake page in Node from which chats with it can be opened. */
export async function setUpChats() {
  const platform = await startAgentPlatform()
  // Kept as a plain object, so `setOnline` can change what the code under test reads.
  const navigator = { onLine: true }
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('document', new EventTarget())
  vi.stubGlobal('navigator', navigator)
  const setOnline = (onLine: boolean) => {
    // Changed before the event, so that its handlers see the new value.
    navigator.onLine = onLine
    window.dispatchEvent(new Event(onLine ? 'online' : 'offline'))
  }

  function createChat(options: Partial<AssistantOptions> = {}) {
    const { store } = createAssistantStore({ agentId: 'assistant', storage: null })
    const controller = createAssistantController(store, () => ({ agentId: 'assistant', ...options }))
    // Each controller is disposed when its test finishes, whether it passed or not.
    onTestFinished(() => controller.dispose())
    const state = store.getState
    return {
      ...controller.actions,
      controller,
      store,
      state,
      /** The chat without the copy of its greeting. */
      lines: () =>
        chatOf(state())
          .filter(({ id }) => id !== 'initial-bot-message')
          .map(({ role, content }) => `${role}: ${content}`),
      isBusy: () => state().isStreaming || state().isWaitingForResponse,
      reaches: (expected: object) => eventually(() => expect(state()).toMatchObject(expected)),
      idle: () =>
        eventually(() => expect(state()).toMatchObject({ isStreaming: false, isWaitingForResponse: false })),
    }
  }

  // Resolves only once the store reports the connection, so a test can send straight away.
  async function openChat(options?: Partial<AssistantOptions>) {
    const chat = createChat(options)
    await chat.start()
    await chat.reaches({ connectionStatus: 'connected' })
    return chat
  }

  /** The data of the text messages that the platform has received. */
  const sent = () => platform.agent.received.filter(({ ct }) => ct === 'text').map(({ data }) => data!)
  return { ...platform, setOnline, createChat, openChat, sent }
}
