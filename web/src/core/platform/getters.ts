/** Access to the platform from code outside components. */
import { desktopPlatform, type Platform } from './capabilities'

export type HostKind = 'desktop' | 'web'

/** This build is made for the desktop host. */
const hostKind: HostKind = 'desktop'
/** The same on every operating system: the services identify this client by it. */
const flavour = 'nalvoscribe-desktop-windows'
const appVersion = window.systemApi?.appVersion

export const getPlatform = (): Platform => desktopPlatform
export const getHost = (): HostKind => hostKind
export const getFlavour = () => flavour
/** Undefined without a host. */
export const getAppVersion = () => appVersion
export const getNetwork = () => desktopPlatform.network
export const getAuthTokens = () => desktopPlatform.authTokens
export const getStorage = () => registered(desktopPlatform.storage, 'Storage')
export const getBlobStore = () => registered(desktopPlatform.blobStore, 'BlobStore')

export function registered<T>(adapter: T | undefined, name: string): T {
  if (!adapter) throw new Error(`${name} capability is not registered`)
  return adapter
}
