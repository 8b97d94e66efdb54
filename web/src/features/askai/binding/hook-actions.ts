/*
 * Builds chat actions that callers can hold on to while controllers come and go. Each forwarded
 * call asks for the current controller at the moment it is made and passes its arguments through,
 * whereas the message and error helpers go straight to the store and need no controller.
 */
import { localMessage } from './chat-helpers'
import type { AssistantController, ControllerActions } from './controller'
import type { AssistantStore } from './store/assistant-store'
import type { ChatMessage } from './store/types'

/** Maps each name in the hook to the controller's action. */
const ASSISTANT_ACTION_TABLE = {
  sendMessage: 'sendMessage',
  sendSuggestion: 'sendSuggestion',
  startRecording: 'startRecording',
  stopRecording: 'stopRecording',
  cancelRecording: 'cancelRecording',
  cancelElicitation: 'clearElicitation',
  startNewChat: 'startNewChat',
  retry: 'retry',
  loadSession: 'loadSession',
  getPastSessions: 'getPastSessions',
  sendFeedback: 'sendMessageFeedback',
  sendSessionFeedback: 'sendSessionFeedback',
  start: 'start',
  end: 'end',
  clearUser: 'clearUser',
} as const satisfies Record<string, keyof ControllerActions>

/**
 * The table's values stay literal types, so each hook name gets the signature of its own action:
 * cancelElicitation is typed as clearElicitation.
 */
type Table = typeof ASSISTANT_ACTION_TABLE
export type HookActions = ReturnType<typeof createHookActions>

/** Actions whose identity stays stable when the controller is replaced. */
export function createHookActions(store: AssistantStore, getController: () => AssistantController | null) {
  const forward =
    (name: string, action: keyof ControllerActions) =>
    (...args: unknown[]) => {
      const run = getController()?.actions[action] as ((...args: unknown[]) => unknown) | undefined
      if (run) return run(...args)
      console.warn(`[assistant]: ${name}() called before the SDK was created; ignored`)
      // Callers still get a promise to await. For getPastSessions it holds an empty list, so code
      // that loops over the result keeps working.
      return Promise.resolve(action === 'getPastSessions' ? [] : undefined)
    }
  const forwarded = Object.entries(ASSISTANT_ACTION_TABLE).map(([name, action]) => [
    name,
    forward(name, action),
  ])
  const { setMessageMeta, clearError, addMessage } = store.getState()
  const appendLocalMessage = (message: Pick<ChatMessage, 'role' | 'content'> & Partial<ChatMessage>) =>
    addMessage(localMessage(message.role, message.content, message))
  return {
    ...(Object.fromEntries(forwarded) as { [Name in keyof Table]: ControllerActions[Table[Name]] }),
    setMessageMeta,
    clearError,
    appendMessage: appendLocalMessage,
  }
}
