/*
 * Runs the native helper from launch to shutdown and carries messages between it and the host. The
 * macOS and Windows launchers hand a new child process to one callback, which binds its stdio
 * pipes to a single shared bridge. Messages from the helper go to the event and request handlers,
 * and each new connection makes the host send its current state again. connect() installs the
 * handlers, so it has to run before launch() for the first helper to be served. At the end,
 * shutDown() stops the processes and disconnect() releases the bridge.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import type { BrowserWindow } from 'electron'
import { Listeners } from '../../common/listeners.ts'
import type { CommandQueue } from '../commands/command-queue.ts'
import type { HelperLink, MainWindow } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { createDeferredRestart, helperLaunchArgs } from './deferred-restart.ts'
import { createFocusTracker } from './focus-tracker.ts'
import { createHelperEvents, type HelperEventsOptions } from './helper-events.ts'
import { createMacHelper } from './mac-helper.ts'
import { NativeBridge } from './native-bridge.ts'
import { createOwnerPidFile } from './owner-pid-file.ts'
import { createWindowsHelper } from './windows-helper.ts'

/**
 * The omitted options are built below from `commands`, apart from `mainWindow`, which is declared
 * again because this code also needs its `created` listeners.
 */
interface NativeHelperOptions extends Omit<
  HelperEventsOptions,
  'sendScribeCommand' | 'countPendingStartCommands' | 'mainWindow'
> {
  environment: HostEnvironment
  commands: Pick<CommandQueue, 'sendScribeCommand' | 'commandQueue' | 'ackTimers'>
  mainWindow: Pick<MainWindow, 'get' | 'focusMainWindow'> & { created: Listeners<[window: BrowserWindow]> }
  /** Reconciles the state of native recordings with a newly connected helper. */
  reconcileNativeSessions?: () => void
}

/** Manages the native helper that shows the recording overlay: its process, the connection and the messages. */
export function createNativeHelper(options: NativeHelperOptions) {
  const { environment, reporting, writeOverlayLog, commands, scribe, mainWindow } = options
  const { platform } = environment
  const { sendScribeCommand } = commands
  const bridge = new NativeBridge({ role: 'stdio' })
  const focus = createFocusTracker()
  const connected = new Listeners()

  const spawned = ({ stdout, stdin }: ChildProcessWithoutNullStreams) => {
    const system = platform === 'darwin' ? 'mac' : 'windows'
    // A child without both pipes leaves the bridge unattached. That is only logged, so the process
    // may keep running although the host cannot talk to it.
    if (stdout && stdin) bridge.attachStdio(stdout, stdin)
    else writeOverlayLog(`${system} overlay spawn missing stdio pipes; cannot bind native bridge`)
  }
  const ownerPidFile = createOwnerPidFile(platform)
  const mac = createMacHelper({ environment, reporting, writeOverlayLog, ownerPidFile, spawned })
  const windows = createWindowsHelper({ environment, reporting, writeOverlayLog, spawned })
  // The deferral receives the Windows launcher's functions, so a postponed restart concerns the
  // Windows helper and not the macOS one.
  const deferred = createDeferredRestart({ ...windows, sendScribeCommand, writeOverlayLog })
  const events = createHelperEvents({
    ...options,
    sendScribeCommand,
    // Counts recording starts that are still on their way. A deferred restart adds 1, each queued
    // start adds 1, and a start with a running acknowledgement timer adds 1. With a deferred
    // restart, two queued starts and one timer, the result is 1 + 2 + 1 = 4.
    countPendingStartCommands: () =>
      Number(deferred.isHelperRestartDeferred()) +
      commands.commandQueue.filter((channel) => channel === 'scribe:start').length +
      Number(commands.ackTimers.has('scribe:start')),
  })

  /** Sends the host's current state to a newly started helper. */
  function onHelperConnected(): void {
    const status = scribe.hostScribeStatus
    reporting.reportEvent('native_helper_connected', { platform, transport: 'stdio' })
    writeOverlayLog('native bridge connected', { status })
    bridge.sendEvent('scribe.status', status)
    const sendOnReconnect = (eventName: string, payload: object) => {
      bridge.sendEvent(eventName, payload)
      writeOverlayLog('main->native event sent on reconnect', { eventName })
    }
    // A new helper has missed the event that ended the last recording, so that event is repeated
    // for the two final phases. Other phases are covered by the status sent above. Lower-casing
    // makes the comparison independent of the status's capitals.
    const phase = status.processingStatus.toLowerCase()
    if (phase === 'output')
      sendOnReconnect('scribe.processing.completed', { transactionId: '', status: 'success' })
    if (phase === 'error') sendOnReconnect('scribe.error', { errorCode: '', errorMessage: '' })
    const window = mainWindow.get()
    if (window) bridge.sendEvent('app.focus.changed', { isFocused: window.isFocused() })
    if (platform === 'darwin') options.reconcileNativeSessions?.()
    // Emitted last, so listeners run after the helper has been sent the status and focus, and
    // after reconciliation has been started. Reconciliation may still be in progress, since
    // nothing waits for it.
    connected.emit()
  }

  return {
    ...deferred,
    ...ownerPidFile,
    link: bridge as HelperLink,
    whenInCall: events.whenInCall,
    /** The helper has started and takes requests. */
    connected,

    /** Attaches the bridge to every helper that is started from now on. */
    connect(): void {
      // This handler is set on the class and not on the instance, so it applies to every
      // NativeBridge in the process, and a later assignment replaces it.
      NativeBridge.onParseError = (error) =>
        reporting.reportError(error, {
          domain: 'infra',
          component: 'bridge',
          tags: { error: 'json_parse' },
        })
      bridge.onReceive(events.onHelperEvent)
      bridge.onRequest(events.onHelperRequest)
      bridge.on('error', (error) => {
        // Three lines are normally the error message and the two innermost frames, which keeps the
        // log entry short.
        const stack = error.stack?.split('\n').slice(0, 3).join('\n')
        writeOverlayLog('native bridge error', { message: error.message, stack })
        console.error('[NativeBridge] error', error)
      })
      bridge.on('connected', onHelperConnected)
      bridge.on('disconnected', (reason) => {
        writeOverlayLog('native bridge disconnected', { reason })
        reporting.reportEvent('native_helper_disconnected', { platform, reason })
      })
      mainWindow.created.add((window) => focus.trackWindowFocus(window, bridge))
      // Started after the handlers are in place, so no early event is lost. The promise is not
      // awaited: a failed start is written to the log, and connect() returns normally.
      bridge
        .start()
        .catch((error: Error) => writeOverlayLog('native bridge failed to start', { message: error.message }))
    },

    // The macOS launch is not awaited, so this returns before it finishes. While a restart is
    // deferred, the Windows helper is left alone here, because the deferral starts it later.
    launch(): void {
      mac.checkMacHelperBundle()
      void mac.launchMacHelper()
      if (deferred.isHelperRestartDeferred())
        writeOverlayLog('overlay helper restart is deferred until renderer start command is consumed')
      else windows.restartWindowsHelper(helperLaunchArgs())
    },

    /** Kills the helper, and any helper processes left over from an earlier run. */
    shutDown(): void {
      // Cancelled before the kill, or a pending restart could start a new helper while the app
      // quits.
      deferred.cancelDeferredHelperRestart()
      writeOverlayLog('shutting down overlay helpers on app quit')
      windows.killWindowsHelpers()
      mac.stopMacHelper()
    },

    disconnect(): void {
      // Focus tracking ends first, so a late focus change is not sent over a disposed bridge.
      focus.untrackWindowFocus()
      bridge.dispose()
    },
  }
}
