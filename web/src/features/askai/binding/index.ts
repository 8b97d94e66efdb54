/** Ties the agent client to React: mount `VantriProvider`, and read and drive the chat with `useVantri`. */
export { questionText, toInitialMessage } from './chat-helpers'
export * from './store/types'
export type { AssistantStorage } from './store/write-behind-storage'
export { useVantri, type ElicitationHandle, type ElicitationOption, type Vantri } from './use-vantri'
export { VantriProvider } from './vantri-provider'
