/*
 * Gives a component the chat held by the nearest provider. The hook takes the binding from
 * context, subscribes to its store and to the holder of the current controller, and joins the
 * selected state with the actions. An active elicitation is wrapped in a handle whose methods send
 * the answer back under its key. Memos keep the returned object identical until something in it
 * changes. With a selector, the result is the selected value alone.
 */
import { use, useMemo } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { TirsaSDK } from '@/features/agent'
import type { HookActions } from './hook-actions'
import type { SendInput } from './messages/send-message'
import { chatOf, greetingOf, type AssistantState } from './store/assistant-store'
import type { ElicitationEntry, KeyedElicitation } from './store/types'
import { BindingContext } from './vantri-provider'

export interface ElicitationOption extends Record<string, unknown> {
  label: string
  value: string
}

export interface ElicitationHandle extends KeyedElicitation {
  respond: (answer: string | ElicitationOption | SendInput) => Promise<void>
  resend: () => Promise<void>
  decline: (message: string) => Promise<void>
  cancel: (reason?: string) => Promise<void>
}

function selectAssistantView(state: AssistantState) {
  // The last active entry in key order wins: with `a` and `b` active and `c` closed, it is `b`.
  // With none active, the empty array leaves both names undefined.
  const [elicitationKey, elicitationEntry] =
    Object.entries(state.elicitationState).findLast(([, entry]) => entry.active) ?? []
  // The result is compared one level deep, so the key and the entry stay separate members. A pair
  // built here would be new on each run and would cause a render for every store change.
  return {
    messages: chatOf(state),
    initialMessage: greetingOf(state),
    connectionStatus: state.connectionStatus,
    isStreaming: state.isStreaming,
    isWaitingForResponse: state.isWaitingForResponse,
    progressMessage: state.progressMessage,
    recordingStatus: state.recordingStatus,
    recordingStream: state.recordingStream,
    error: state.error,
    canRetry: state.canRetry,
    needsNewSession: state.needsNewSession,
    authExpired: state.authExpired,
    isLoadingSessionMessages: state.isLoadingSessionMessages,
    sessionId: state.sessionId,
    userId: state.userId,
    level: state.level,
    elicitationKey,
    elicitationEntry,
  }
}

type AssistantView = ReturnType<typeof selectAssistantView>

export type Vantri = Omit<AssistantView, 'elicitationKey' | 'elicitationEntry'> &
  HookActions & { isConnected: boolean; elicitation: ElicitationHandle | null; client: TirsaSDK | null }

/**
 * Brings the three accepted forms to one. 'hi' becomes `{ message: 'hi' }`, and the option `{
 * label: 'Yes', value: 'y' }` becomes message 'y' with the whole option as `selectedComponent`.
 */
function toSendInput(answer: string | ElicitationOption | SendInput): SendInput {
  if (typeof answer === 'string') return { message: answer }
  // An option may carry extra members, so `label` and `value` alone do not decide: `message` or
  // `selectedComponent` marks the object as a ready input.
  const isOption =
    'label' in answer && 'value' in answer && !('message' in answer || 'selectedComponent' in answer)
  return isOption ? { message: answer.value, selectedComponent: answer } : (answer as SendInput)
}

const toHandle = (tool_key: string, entry: ElicitationEntry, actions: HookActions): ElicitationHandle => ({
  ...entry,
  tool_key,
  // The flag and the key follow the spread, so an answer cannot replace them.
  respond: (answer) => actions.sendMessage({ ...toSendInput(answer), toolCalled: true, tool_key }),
  resend: () => actions.sendMessage({ toolCalled: true, resend: true, tool_key }),
  decline: (message) => actions.sendMessage({ message, tool_declined: true, tool_key }),
  cancel: (reason) => actions.cancelElicitation(tool_key, reason),
})

/** The chat with its actions; or, with a selector, just that part of the store. */
export function useVantri(): Vantri
export function useVantri<T>(selector: (state: AssistantState) => T): T
export function useVantri(selector?: (state: AssistantState) => unknown): unknown {
  const binding = use(BindingContext)
  if (!binding) throw new Error('useVantri() must be used inside <VantriProvider>')
  const { store, controllerHolder, actions } = binding
  const selected = useStore(store, useShallow(selector ?? selectAssistantView))
  // Null until the provider's effect has created a controller, and again after that controller is
  // disposed.
  const client = useStore(controllerHolder, ({ controller }) => controller?.sdk ?? null)
  const view = selector ? null : (selected as AssistantView)
  const [key, entry] = [view?.elicitationKey, view?.elicitationEntry]
  const elicitation = useMemo(
    () => (key && entry ? toHandle(key, entry, actions) : null),
    [key, entry, actions],
  )
  const vantri = useMemo(
    () =>
      view && {
        ...view,
        ...actions,
        isConnected: view.connectionStatus === 'connected',
        elicitation,
        client,
      },
    [view, actions, elicitation, client],
  )
  // With a selector `vantri` is null, which lets the selected value through, even if that is
  // itself null or undefined.
  return vantri ?? selected
}
