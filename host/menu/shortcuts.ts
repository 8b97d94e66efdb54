import { globalShortcut } from 'electron'
import type { Reporting, ScribeState, SendScribeCommand, WriteLog } from '../contracts.ts'
import type { Platform } from '../environment.ts'

const debounceMs = 5000
/** A second press this soon after the end of a recording was meant for that end, not for a new recording. */
const secondPressMs = 1500

export interface Shortcuts {
  /** Returns false if it can't be registered; the previous one then stays. */
  registerToggleShortcut(accelerator: string): boolean
  unregisterToggleShortcut(): void
  registerPauseShortcut(): void
  unregisterAll(): void
}

export function createShortcuts(options: {
  platform: Platform
  scribe: ScribeState
  reporting: Reporting
  sendScribeCommand: SendScribeCommand
  writeOverlayLog: WriteLog
}): Shortcuts {
  const { platform, scribe, reporting, sendScribeCommand, writeOverlayLog } = options
  const modifier = platform === 'win32' ? 'Alt' : 'Control'
  const pauseAccelerator = `${modifier}+P`
  /** Set only after a successful registration, so that unregistering never removes the pause shortcut. */
  let toggleAccelerator: string | null = null
  let shortcutStartTime: number | null = null

  let wasRunning = false
  let endedAt = -Infinity

  scribe.changed.add((cause) => {
    if (wasRunning && !scribe.recordingRunning) endedAt = performance.now()
    wasRunning = scribe.recordingRunning
    if (cause === 'status' && !scribe.recordingRunning) shortcutStartTime = null
  })

  function unregisterToggleShortcut(): void {
    if (toggleAccelerator) globalShortcut.unregister(toggleAccelerator)
    toggleAccelerator = null
  }

  function toggle(): void {
    const running = scribe.recordingRunning
    const elapsedMs = shortcutStartTime === null ? Infinity : performance.now() - shortcutStartTime
    if (elapsedMs < debounceMs) {
      writeOverlayLog(`ignoring shortcut ${running ? 'stop' : 'double-start'} within debounce window`, {
        elapsedMs,
        debounceMs,
      })
      return
    }
    if (scribe.hasJustStarted) {
      writeOverlayLog('ignoring shortcut stop right after a recording began')
      return
    }
    if (!running && performance.now() - endedAt < secondPressMs) {
      writeOverlayLog('ignoring shortcut start right after a recording ended')
      return
    }
    shortcutStartTime = running ? null : performance.now()
    sendScribeCommand(running ? 'stop' : 'start', 'keyboard-shortcut')
  }

  function pauseOrResume(): void {
    if (!scribe.recordingRunning) return
    sendScribeCommand(scribe.paused ? 'resume' : 'pause', 'keyboard-shortcut-pause-resume')
  }

  return {
    registerToggleShortcut(accelerator) {
      if (accelerator === toggleAccelerator) return true
      if (register(accelerator, toggle)) {
        unregisterToggleShortcut()
        toggleAccelerator = accelerator
        return true
      }
      reporting.reportError(new Error(`Hotkey registration failed: ${accelerator}`), {
        domain: 'infra',
        component: 'hotkey',
        extra: { shortcut: accelerator },
      })
      return false
    },
    unregisterToggleShortcut,
    registerPauseShortcut: () => void register(pauseAccelerator, pauseOrResume),
    unregisterAll() {
      unregisterToggleShortcut()
      globalShortcut.unregister(pauseAccelerator)
    },
  }
}

const acceleratorNames = new Map([
  ['Ctrl', 'Control'],
  ['Cmd', 'Command'],
  ['ArrowUp', 'Up'],
  ['ArrowDown', 'Down'],
  ['ArrowLeft', 'Left'],
  ['ArrowRight', 'Right'],
])

/** Converts a displayed shortcut, such as "Ctrl + S", to an Electron accelerator. */
export function normalizeAccelerator(text: string): string {
  // A trailing "+" is the plus key.
  return text
    .replace(/\+\s*\+\s*$/, '+Plus')
    .split('+')
    .map((part) => acceleratorNames.get(part.trim()) ?? part.trim())
    .join('+')
}

/** Electron throws on an invalid accelerator; that counts as a failed registration. */
function register(accelerator: string, pressed: () => void): boolean {
  try {
    return globalShortcut.register(accelerator, pressed)
  } catch {
    return false
  }
}
