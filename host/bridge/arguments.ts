import type { Platform } from '../environment.ts'

/**
 * Settings that the bridge script needs before it can call the host. Windows that load the script pass them as
 * `additionalArguments: bridgeArguments(...)`.
 */
export interface BridgeSettings {
  platform: Platform
  /** Requests to this domain and its subdomains carry the program's version. */
  makerDomain: string
  /** Marks the page's requests as ones that get the doctor's token; see network/maker-headers.ts. */
  pageKey: string
}

export const pageKeyHeader = 'x-nalvo-page-key'

/** Names a request, so that the page can tell the host to abort it. */
export const requestIdHeader = 'x-nalvo-request-id'

const names = {
  pageKey: '--nalvo-page-key=',
  platform: '--nalvo-platform=',
  makerDomain: '--nalvo-maker-domain=',
} as const

export function bridgeArguments(
  environment: {
    platform: Platform
    settings: { makerDomain: string }
  },
  pageKey: string,
): string[] {
  return [
    names.platform + environment.platform,
    names.makerDomain + environment.settings.makerDomain,
    names.pageKey + pageKey,
  ]
}

export function readBridgeArguments(argv: readonly string[]): BridgeSettings {
  const value = (name: string) => argv.find((arg) => arg.startsWith(name))?.slice(name.length) ?? ''
  return {
    platform: value(names.platform) as Platform,
    makerDomain: value(names.makerDomain),
    pageKey: value(names.pageKey),
  }
}
