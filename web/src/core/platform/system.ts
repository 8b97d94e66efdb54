import type { DotnetRuntimeStatus } from '@bridge/contract.ts'
import { hostMember, nothing } from './bridge'

export interface SystemAdapter {
  /** Undefined without a host; empty if the host doesn't know its version. */
  getAppVersion(): string | undefined
  /** Opens a URL in the system browser. */
  openExternal(url: string): Promise<void>
  getRuntimeStatus(): Promise<DotnetRuntimeStatus | { host: 'electron' }>
  /** The application menu's "Settings…". */
  onOpenUserDefaults(handler: () => void): () => void
  /** The application menu's "Logout". */
  onLogout(handler: () => void): () => void
}

export const system: SystemAdapter = {
  getAppVersion: () => window.systemApi?.appVersion,

  async openExternal(url) {
    const open = hostMember('systemApi', 'openExternal')
    if (open) await open(url)
    else window.open(url, '_blank', 'noopener,noreferrer')
  },

  async getRuntimeStatus() {
    return (await hostMember('systemApi', 'getDotnetRuntimeStatus')?.()) ?? { host: 'electron' }
  },

  onOpenUserDefaults: (handler) => hostMember('systemApi', 'onOpenUserDefaults')?.(handler) ?? nothing,
  onLogout: (handler) => hostMember('systemApi', 'onLogout')?.(handler) ?? nothing,
}
