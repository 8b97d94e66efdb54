/** Access to the platform from components. The root layout mounts the provider; features import from the index. */
import { createContext, use, useState, type ReactNode } from 'react'
import { getCapabilitySet, type CapabilityId, type Platform } from './capabilities'
import { getFlavour, getHost, getPlatform, registered, type HostKind } from './getters'

interface PlatformContextValue {
  platform: Platform
  capabilities: { has(id: CapabilityId): boolean; list(): CapabilityId[] }
  host: HostKind
}

/**
 * Null marks the absence of a provider, which `usePlatformContext` turns into an error.
 */
export const PlatformContext = createContext<PlatformContextValue | null>(null)

export function PlatformProvider({ children }: { children?: ReactNode }) {
  // The state is never set, so the value keeps its identity while the provider is mounted. A new
  // object for each render would render all users of the context again.
  const [value] = useState<PlatformContextValue>(() => ({
    platform: getPlatform(),
    capabilities: {
      has: (id) => getCapabilitySet().has(id),
      // A new array for each call: changing it doesn't affect the shared set, but it is unsuitable
      // as an effect dependency.
      list: () => Array.from(getCapabilitySet()),
    },
    host: getHost(),
  }))
  return <PlatformContext value={value}>{children}</PlatformContext>
}

export function usePlatformContext(): PlatformContextValue {
  const value = use(PlatformContext)
  if (!value) throw new Error('usePlatformContext must be used within a <PlatformProvider>')
  return value
}

export const usePlatform = () => usePlatformContext().platform
export const useCapabilities = () => usePlatformContext().capabilities
export const useHost = () => usePlatformContext().host
/**
 * Reads no context, so unlike `useHost` it also works outside the provider.
 */
export const useFlavour = () => getFlavour()

/**
 * Throws an error that names the capability if the adapter is missing, while hooks such as
 * `useClipboard` return whatever the platform holds.
 */
export const useStorage = () => registered(usePlatform().storage, 'Storage')
export const useBlobStore = () => registered(usePlatform().blobStore, 'BlobStore')
export const useFilePicker = () => registered(usePlatform().filePicker, 'FilePicker')
export const useClipboard = () => usePlatform().clipboard
export const useSystem = () => usePlatform().system
export const usePrinter = () => usePlatform().printer
export const useNotifier = () => usePlatform().notifier
export const useAudioCapture = () => usePlatform().audioCapture
export const useHostBridge = () => usePlatform().hostBridge
export const useAuthTokens = () => usePlatform().authTokens
export const useAppUpdates = () => usePlatform().appUpdates
export const useDesktopSettings = () => usePlatform().desktopSettings
/** Undefined if the host had no WhatsApp bridge when the page loaded. */
export const useWhatsApp = () => usePlatform().whatsapp

interface ConditionalProps {
  children?: ReactNode
  fallback?: ReactNode
}

export const DesktopOnly = ({ children, fallback = null }: ConditionalProps) =>
  useHost() === 'desktop' ? children : fallback

/**
 * `getHost` returns 'desktop' in this build, so this renders the fallback.
 */
export const WebOnly = ({ children, fallback = null }: ConditionalProps) =>
  useHost() === 'web' ? children : fallback

/**
 * The set doesn't change after loading, so neither does the choice for a given id. Children that
 * aren't chosen are not mounted.
 */
export const Capability = ({ id, children, fallback = null }: ConditionalProps & { id: CapabilityId }) =>
  useCapabilities().has(id) ? children : fallback
