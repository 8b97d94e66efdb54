import type { SendScribeCommand, WriteLog } from '../contracts.ts'

const safetyMs = 10_000

export const helperLaunchArgs = (): string[] => ['--bridge-stdio']

/**
 * A link that starts a recording first kills the Windows helper, so that it can't interfere with the start. The helper
 * is restarted once the page acknowledges the command, or the command is given up.
 */
export function createDeferredRestart(options: {
  killWindowsHelpers: () => void
  restartWindowsHelper: (args: readonly string[]) => void
  sendScribeCommand: SendScribeCommand
  writeOverlayLog: WriteLog
}) {
  const { killWindowsHelpers, restartWindowsHelper, sendScribeCommand, writeOverlayLog } = options
  let armed: { args: readonly string[]; timer: NodeJS.Timeout } | null = null

  function armDeferredHelperRestart(args: readonly string[]): void {
    cancelDeferredHelperRestart()
    const timer = setTimeout(() => {
      writeOverlayLog('deferred helper restart safety timeout — restarting anyway')
      completeDeferredHelperRestart()
    }, safetyMs)
    armed = { args, timer }
    writeOverlayLog('armed deferred helper restart', { args })
  }

  function cancelDeferredHelperRestart(): void {
    clearTimeout(armed?.timer)
    armed = null
  }

  function completeDeferredHelperRestart(): void {
    if (!armed) return
    const { args } = armed
    cancelDeferredHelperRestart()
    writeOverlayLog('completing deferred helper restart')
    restartWindowsHelper(args)
  }

  return {
    startRecordingAfterHelperRestart(sourceEvent: string): void {
      killWindowsHelpers()
      armDeferredHelperRestart(helperLaunchArgs())
      sendScribeCommand('start', sourceEvent)
    },
    completeDeferredHelperRestart,
    cancelDeferredHelperRestart,
    isHelperRestartDeferred: () => armed !== null,
  }
}
