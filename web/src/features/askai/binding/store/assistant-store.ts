/*
 * Creates the state of one agent's chat and keeps a copy of it in a storage. Setters replace
 * objects and arrays instead of changing them, and chat changes go through one helper that picks
 * the session. Every change is offered to the write-behind storage, which also supplies the saved
 * state when the store is created. The caller has to call `connect` for saving to begin and
 * `dispose` to end it.
 */
import { createStore, type StoreApi } from 'zustand'
import { fromPersisted, toPersisted } from './persisted-state'
import type { AssistantData, ChatMessage, ElicitationEntry, InitialMessage } from './types'
import { writeBehindStorage, type AssistantStorage } from './write-behind-storage'

type Tokens = Pick<AssistantData, 'refreshToken' | 'sessToken' | 'level' | 'userId'>

/**
 * Plain fields are set with the store's `setState`. Without a session id, the chat setters act on the current
 * chat.
 */
interface AssistantSetters {
  setTokens: (tokens: Partial<Tokens>) => void
  setSessionInitialMessage: (sessionId: string, message: InitialMessage) => void
  addMessage: (message: ChatMessage, sessionId?: string) => void
  updateMessage: (id: string, patch: Partial<ChatMessage>, sessionId?: string) => void
  setMessages: (messages: ChatMessage[], sessionId?: string) => void
  setMessageMeta: (id: string, meta: Record<string, unknown>) => void
  upsertElicitationState: (key: string, entry: ElicitationEntry) => void
  clearError: () => void
  /** Drops every chat. The user, the tokens, the greeting and the context stay. */
  clearSession: () => void
  clearUser: () => void
}

export type AssistantState = AssistantData & AssistantSetters
export type AssistantStore = StoreApi<AssistantState>

/**
 * `clearSession` restores exactly these fields, so a new field that belongs to one chat has to be
 * listed here or it will leak into the next.
 */
const sessionDefaults = {
  sessionId: '',
  sessionInitialMessages: {},
  chats: {},
  connectionStatus: 'connecting',
  isStreaming: false,
  isWaitingForResponse: false,
  progressMessage: null,
  isLoadingSessionMessages: false,
  recordingStatus: 'idle',
  recordingStream: null,
  elicitationState: {},
  error: null,
  authExpired: false,
  needsNewSession: false,
  canRetry: false,
} satisfies Partial<AssistantData>

/**
 * `clearUser` resets these as well as the session fields. That includes a `context` passed in the
 * options, which has to be set again afterwards.
 */
const userDefaults = {
  userId: '',
  level: '',
  refreshToken: '',
  sessToken: '',
  context: null,
  initialMessage: null,
}

/**
 * One shared array, so that reading an empty chat twice gives the same reference and is not
 * mistaken for a change. It must not be modified.
 */
const NO_MESSAGES: ChatMessage[] = []

/**
 * Session ids are used as keys of plain objects. Without the own-property test, an id such as
 * "constructor" would return an inherited function.
 */
const own = <T>(record: Record<string, T>, key: string) =>
  Object.hasOwn(record, key) ? record[key] : undefined

export const chatOf = (state: AssistantData, sessionId = state.sessionId): ChatMessage[] =>
  own(state.chats, sessionId) ?? NO_MESSAGES

/** The greeting that the chat shows: the session's own, else the agent's latest. */
export const greetingOf = (state: AssistantData): InitialMessage | null =>
  own(state.sessionInitialMessages, state.sessionId) ?? state.initialMessage

/**
 * Merely reading `sessionStorage` can throw, for instance when the browser blocks it. The chat
 * then lives in memory only.
 */
function usableSessionStorage(): AssistantStorage | null {
  try {
    sessionStorage.getItem('__vantri-probe__')
    return sessionStorage
  } catch {
    return null
  }
}

export interface AssistantStoreOptions {
  agentId: string
  /** The browser's session storage by default; null keeps the chat in memory only. */
  storage?: AssistantStorage | null
  context?: object
}

/** The chat as the screen shows it. It is saved between `connect` and `dispose`. */
export function createAssistantStore({
  agentId,
  storage = usableSessionStorage(),
  context,
}: AssistantStoreOptions) {
  const saved = storage && writeBehindStorage(storage, `vantri-store-${agentId}`)

  const store: AssistantStore = createStore<AssistantState>((set, get) => {
    const changeChat = (change: (chat: ChatMessage[]) => ChatMessage[], sessionId = get().sessionId) => {
      // Without a session id there is no chat to change, and the change is dropped silently.
      if (sessionId) set({ chats: { ...get().chats, [sessionId]: change(chatOf(get(), sessionId)) } })
    }
    const changeMessage = (id: string, change: (message: ChatMessage) => ChatMessage, sessionId?: string) => {
      // An unknown message id leaves the state untouched, so subscribers are not called for
      // nothing.
      if (chatOf(get(), sessionId).some((message) => message.id === id))
        changeChat(
          (chat) => chat.map((message) => (message.id === id ? change(message) : message)),
          sessionId,
        )
    }
    const reset = (defaults: Partial<AssistantData>) => {
      set(defaults)
      // Comes after `set`, because `set` calls the subscriber below, which offers the emptied
      // state for writing.
      saved?.removeNow()
    }
    return {
      ...sessionDefaults,
      ...userDefaults,
      agentId,
      context: context ?? null,
      // Empty values are skipped: `{ sessToken: '', level: 'user' }` changes only the level.
      // Tokens therefore cannot be erased here; `clearUser` does that.
      setTokens: (tokens) => set(Object.fromEntries(Object.entries(tokens).filter(([, value]) => value))),
      setSessionInitialMessage: (sessionId, message) =>
        set({ sessionInitialMessages: { ...get().sessionInitialMessages, [sessionId]: message } }),
      addMessage: (message, sessionId) => changeChat((chat) => [...chat, message], sessionId),
      updateMessage: (id, patch, sessionId) =>
        changeMessage(id, (message) => ({ ...message, ...patch }), sessionId),
      setMessages: (messages, sessionId) => changeChat(() => messages, sessionId),
      setMessageMeta: (id, meta) =>
        changeMessage(id, (message) => ({ ...message, meta: { ...message.meta, ...meta } })),
      upsertElicitationState: (key, entry) =>
        set({ elicitationState: { ...get().elicitationState, [key]: entry } }),
      // `authExpired` is left alone, so dismissing an error does not hide that the login has run
      // out.
      clearError: () => set({ error: null, canRetry: false, needsNewSession: false }),
      clearSession: () => reset(sessionDefaults),
      clearUser: () => reset({ ...sessionDefaults, ...userDefaults }),
    }
  })

  // Runs before the subscription, so a state that is read synchronously is not offered for writing
  // straight away. An asynchronous read arrives later and is merged over whatever the store holds
  // by then.
  saved?.read((stored) => store.setState(fromPersisted(stored)))
  // Passes a function instead of the result, so the state is converted only when the storage asks
  // for it and not on every streamed chunk.
  store.subscribe((state) => saved?.write(() => toPersisted(state)))
  return { store, connect: () => saved?.connect(), dispose: () => saved?.dispose() }
}
