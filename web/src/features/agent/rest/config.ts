import { settings } from '@/core/settings'

/** The agent platform's URLs. All environments share them. */
export function getConfig(_environment = 'production'): { WEBSOCKET_URL: string; BASE_API_URL: string } {
  const base = `${settings.agentHost}/korvath`
  return { WEBSOCKET_URL: base.replace(/^http/, 'ws'), BASE_API_URL: base }
}

export const baseUrlOf = (options: { serverUrl?: string; environment?: string }): string =>
  options.serverUrl || getConfig(options.environment).BASE_API_URL

export const withoutTrailingSlash = (url: string) => url.replace(/\/$/, '')

/** The headers of every REST request, besides the HTTP client's own. */
export const platformHeaders = ({ agentId, channel }: { agentId?: string; channel?: string }) => ({
  'ngrok-skip-browser-warning': '69420',
  ...(agentId && { 'X-agent-id': agentId }),
  ...(channel && { 'x-channel': channel }),
})
