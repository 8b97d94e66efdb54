import { onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import { settings } from '@/core/settings'
import { AgentPlatform } from '@services/agent/index.ts'
import { startServices } from '@services/server.ts'
import type { AgentEventMap, ClientErrorRecord, TirsaSDKConfig } from './index'
import { TirsaSDK } from './tirsa-sdk'

/** Waits for a condition, with a timeout long enough for a busy machine. */
export const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 15_000, interval: 10 })

/** A fresh agent platform for this test, which the client's settings point at. */
export async function startAgentPlatform() {
  const agent = new AgentPlatform()
  const server = await startServices({ services: [agent], port: 0 })
  const { agentHost } = settings
  settings.agentHost = server.url
  vi.stubGlobal('WebSocket', WebSocket)
  onTestFinished(async () => {
    vi.restoreAllMocks()
    vi.useRealTimers()
    settings.agentHost = agentHost
    await server.close()
  })
  const requests = (path: string) => server.log.filter((request) => request.path.includes(path))
  return { agent, server, requests }
}

/** A client in Node, with stubs for the browser globals that it listens to. */
export async function createTestClient(config: Partial<TirsaSDKConfig> = {}) {
  const platform = await startAgentPlatform()
  const navigator = { onLine: true }
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  vi.stubGlobal('navigator', navigator)
  const errors: ClientErrorRecord[] = []
  const callbacks = { onError: (error: ClientErrorRecord) => errors.push(error) }
  const sdk = new TirsaSDK({ agentId: 'assistant', connectionType: 'socket', callbacks, ...config })
  onTestFinished(() => sdk.endSession())

  const next = <Name extends keyof AgentEventMap>(name: Name) =>
    new Promise<AgentEventMap[Name][0]>((resolve) => sdk.on(name, (...args) => resolve(args[0])))
  /** Resolves with the text of the reply that ends next. */
  const nextReply = async () => {
    let text = ''
    sdk.on('message_chunk', ({ data }) => (text += data.text))
    await next('end_of_stream')
    return text
  }
  /** Resolves when the platform has answered this question. */
  const roundTrip = (message = 'still there?') => {
    platform.agent.replyWith((turn) => turn.say(`re: ${turn.question.text}`))
    const reply = nextReply()
    sdk.sendMessage({ message })
    return reply
  }
  const connect = async () => (await Promise.all([sdk.startSession(), next('connected')]))[0]
  return { ...platform, sdk, errors, navigator, next, nextReply, roundTrip, connect }
}

/** A promise that the test settles: for `heldUntil` of a fault, or inside a scripted reply. */
export function gate() {
  let open = () => {}
  const opened = new Promise<void>((resolve) => (open = resolve))
  return { opened, open }
}
