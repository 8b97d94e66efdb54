import { BrowserWindow, type WebContents } from 'electron'
import { push, type HostChannels } from '../bridge/channels.ts'
import type { CommandWord } from '../bridge/contract.ts'
import type { MainWindow, ScribeState, SendScribeCommand, TokenStore, WriteLog } from '../contracts.ts'
import type { PageReadiness } from '../window/page-readiness.ts'

const ackTimeoutMs = 1200
const maxResends = 2
/** Long enough for the application to start on a slow computer. */
const startExpiresMs = 60_000

type CommandChannel = `scribe:${CommandWord}`

interface CommandQueueOptions {
  mainWindow: Pick<MainWindow, 'get' | 'openMainWindow'>
  readiness: PageReadiness
  scribe: ScribeState
  tokens: Pick<TokenStore, 'isSignedIn'>
  writeOverlayLog: WriteLog
  /** Called when the page acknowledges a start command, or the command is given up. */
  startSettled?: () => void
}

export interface CommandQueue {
  sendScribeCommand: SendScribeCommand
  /** Sends the queued commands to this window's page. */
  flushCommandQueue(window: BrowserWindow): void
  acknowledge(word: string): void
  /** Commands that are queued until the page can take them. */
  readonly commandQueue: readonly CommandChannel[]
  /** The channels whose command was sent and not acknowledged yet. */
  readonly ackTimers: ReadonlyMap<CommandChannel, unknown>
  dispose(): void
}

/**
 * Delivers recording commands to the page, and resends those that are not acknowledged. Commands are queued while no
 * page is loaded; "start" also waits until the page has registered its recording handlers.
 */
export function createCommandQueue(options: CommandQueueOptions): CommandQueue {
  const { mainWindow, readiness, scribe, tokens, writeOverlayLog, startSettled } = options
  let commandQueue: CommandChannel[] = []
  const ackTimers = new Map<CommandChannel, NodeJS.Timeout>()
  const ackRetries = new Map<CommandChannel, number>()
  let startAskedAt = 0
  /** At the press: the host may bring the window forward before its page can take the command. */
  let hadFocus = false

  const loadedWindow = () => {
    const window = mainWindow.get()
    return window && !window.webContents.isLoadingMainFrame() ? window : null
  }

  /** A start would discard a running recording. One that waits for long, or for a sign-in, would come unexpectedly. */
  const mustNotStart = (channel: CommandChannel) =>
    channel === 'scribe:start' &&
    (scribe.recordingRunning || !tokens.isSignedIn() || performance.now() - startAskedAt > startExpiresMs)

  function sendScribeCommand(word: CommandWord, sourceEvent: string): void {
    const channel: CommandChannel = `scribe:${word}`
    if (word === 'start') {
      startAskedAt = performance.now()
      hadFocus = mainWindow.get()?.isFocused() ?? false
    }
    if (mustNotStart(channel)) {
      const reason = scribe.recordingRunning ? 'already recording' : 'signed out'
      writeOverlayLog(`ignored start command — ${reason}`, { sourceEvent })
      mainWindow.openMainWindow()
      startSettled?.()
      return
    }
    const window = loadedWindow()
    const requiresRendererReady = word === 'start'
    if (!window || (requiresRendererReady && !readiness.rendererReady)) {
      const target = mainWindow.get()
      enqueueScribeCommand(channel, sourceEvent)
      writeOverlayLog('queued renderer command', {
        channel,
        sourceEvent,
        queueSize: commandQueue.length,
        rendererReady: readiness.rendererReady,
        hasWindow: !!target,
        isLoading: target?.webContents.isLoadingMainFrame() ?? false,
        requiresRendererReady,
      })
      // A command must not wait for a window that is opened much later, and a window in front shows why a start waits
      if (!target || requiresRendererReady) mainWindow.openMainWindow()
      return
    }
    pushCommand(window.webContents, channel)
    writeOverlayLog('dispatching renderer command', { command: channel, sourceEvent })
    armCommandAck(channel, sourceEvent)
  }

  function pushCommand(page: WebContents, channel: CommandChannel): void {
    if (channel === 'scribe:start') push(page, channel, hadFocus)
    else push(page, channel)
  }

  function enqueueScribeCommand(channel: CommandChannel, sourceEvent: string): void {
    if (channel === 'scribe:start' && commandQueue.includes(channel)) {
      const queueSize = commandQueue.length
      writeOverlayLog('skipping duplicate queued renderer command', { channel, sourceEvent, queueSize })
    } else if (commandQueue.at(-1) !== channel) commandQueue.push(channel)
  }

  function armCommandAck(channel: CommandChannel, sourceEvent: string): void {
    cancelCommandAck(channel)
    ackTimers.set(
      channel,
      setTimeout(() => notAcknowledged(channel, sourceEvent), ackTimeoutMs),
    )
  }

  function cancelCommandAck(channel: CommandChannel): void {
    clearTimeout(ackTimers.get(channel))
    ackTimers.delete(channel)
  }

  function notAcknowledged(channel: CommandChannel, sourceEvent: string): void {
    ackTimers.delete(channel)
    const retries = ackRetries.get(channel) ?? 0
    const window = loadedWindow()
    if (mustNotStart(channel)) acknowledge('start')
    else if (retries >= maxResends) {
      writeOverlayLog('renderer command ack timeout (max retries reached)', { channel, sourceEvent, retries })
      if (channel !== 'scribe:start') return
      writeOverlayLog('completing deferred helper restart after start command max retries')
      startSettled?.()
    } else if (!window || !readiness.rendererReady) {
      enqueueScribeCommand(channel, `${sourceEvent}:requeue`)
      const { rendererReady } = readiness
      writeOverlayLog('renderer command ack timeout (re-queued)', {
        channel,
        sourceEvent,
        retries,
        rendererReady,
      })
    } else {
      ackRetries.set(channel, retries + 1)
      pushCommand(window.webContents, channel)
      writeOverlayLog('renderer command ack timeout (retry dispatch)', {
        channel,
        sourceEvent,
        retries: retries + 1,
      })
      armCommandAck(channel, `${sourceEvent}:retry`)
    }
  }

  function flushCommandQueue(window: BrowserWindow): void {
    const waiting = commandQueue
    commandQueue = []
    for (const channel of waiting) {
      if (mustNotStart(channel)) continue
      if (channel === 'scribe:start' && !readiness.rendererReady) commandQueue.push(channel)
      else {
        pushCommand(window.webContents, channel)
        writeOverlayLog('flushed queued renderer command', { command: channel })
        armCommandAck(channel, 'flush-pending')
      }
    }
  }

  function acknowledge(raw: string): void {
    const word = raw.trim().toLowerCase()
    if (!isCommandWord(word)) return
    const channel: CommandChannel = `scribe:${word}`
    cancelCommandAck(channel)
    ackRetries.delete(channel)
    writeOverlayLog('renderer acknowledged scribe command', { channel })
    if (word === 'start') startSettled?.()
  }

  return {
    sendScribeCommand,
    flushCommandQueue,
    acknowledge,
    get commandQueue() {
      return commandQueue
    },
    ackTimers,
    dispose() {
      for (const channel of ackTimers.keys()) cancelCommandAck(channel)
      ackRetries.clear()
    },
  }
}

/** Listens for the pages' command acknowledgements and readiness signals. */
export function registerCommandChannels(options: {
  channels: HostChannels
  commands: CommandQueue
  mainWindow: Pick<MainWindow, 'get'>
  readiness: PageReadiness
  writeOverlayLog: WriteLog
  results: { flushPendingNotification(window: BrowserWindow): void }
}): void {
  const { channels, commands, mainWindow, readiness, writeOverlayLog, results } = options
  channels.on('scribe:command-consumed', (_page, word) => commands.acknowledge(word))
  channels.on('scribe:renderer-ready', (page) => {
    const window = BrowserWindow.fromWebContents(page)
    const main = mainWindow.get()
    if (!window || window.isDestroyed() || (main && main !== window)) return
    readiness.signalled()
    writeOverlayLog('renderer marked scribe controls ready')
    commands.flushCommandQueue(window)
    results.flushPendingNotification(window)
  })
}

function isCommandWord(word: string): word is CommandWord {
  return word === 'start' || word === 'pause' || word === 'resume' || word === 'stop'
}
