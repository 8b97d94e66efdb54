/*
 * Owns one chat: its store, the actions on it and the controller that runs it. The binding is
 * created once for each mounted agent and shared through context, while effects connect the store,
 * copy props into it and replace the controller. The effects depend on their order, since React
 * runs those of one component as they are declared.
 */
import { createContext, useEffect, useState, type ReactNode } from 'react'
import { createStore } from 'zustand'
import { useLatest } from '@/core/ui'
import { createAssistantController, type AssistantController, type AssistantOptions } from './controller'
import { createHookActions } from './hook-actions'
import { createAssistantStore, type AssistantStoreOptions } from './store/assistant-store'
import type { InitialMessage } from './store/types'

interface VantriProviderProps extends AssistantOptions, Pick<AssistantStoreOptions, 'storage'> {
  children: ReactNode
  autoStart?: boolean
  /** Shown until an agent session brings its own greeting. */
  initialMessage?: InitialMessage | null
}

function createBinding(options: AssistantStoreOptions) {
  const { store, connect, dispose } = createAssistantStore(options)
  const controllerHolder = createStore<{ controller: AssistantController | null }>(() => ({
    controller: null,
  }))
  // The controller is looked up at each call, so the same actions keep working after a restart has
  // replaced it.
  const actions = createHookActions(store, () => controllerHolder.getState().controller)
  return { store, connect, dispose, controllerHolder, actions }
}

export const BindingContext = createContext<ReturnType<typeof createBinding> | null>(null)

/**
 * One chat with an agent, for `useVantri`. Only a new `agentId`, `environment` or `authToken` restarts it.
 */
export function VantriProvider(props: VantriProviderProps) {
  // Only the first value is used, even when a new `agentId` mounts a fresh binding below.
  const [sessionId] = useState(props.sessionId)
  return <AgentBinding key={props.agentId} {...props} sessionId={sessionId} />
}

function AgentBinding({ children, ...props }: VantriProviderProps) {
  const { environment, authToken, context, initialMessage, tools } = props
  const [binding] = useState(() => createBinding(props))
  const { store, controllerHolder } = binding
  const latest = useLatest(props)

  useEffect(() => {
    binding.connect()
    return binding.dispose
  }, [binding])

  useEffect(() => {
    // A greeting with neither text nor suggestions leaves the one in the store as it is.
    if (initialMessage?.text || initialMessage?.suggestions.length) store.setState({ initialMessage })
  }, [store, initialMessage])

  useEffect(() => {
    if (context && Object.keys(context).length > 0) store.setState({ context })
  }, [store, context])

  useEffect(() => {
    // Other options are read when the controller asks for them, so changing a callback restarts
    // nothing. The environment and token are fixed to the values this controller was started with.
    const controller = createAssistantController(store, () => ({ ...latest.current, environment, authToken }))
    controllerHolder.setState({ controller })
    if (latest.current.autoStart ?? true) void controller.actions.start()
    return () => {
      controller.dispose('unmount')
      controllerHolder.setState({ controller: null })
    }
  }, [store, controllerHolder, latest, environment, authToken])

  // Placed after the effect that creates the controller, so that on mount there is already one to
  // receive the tools.
  useEffect(() => controllerHolder.getState().controller?.syncTools(tools), [controllerHolder, tools])

  return <BindingContext value={binding}>{children}</BindingContext>
}
