import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { existsSync } from 'node:fs'
import { resolveWindowsHelperPath } from './helper-files.ts'
import { endWindowsHelpers, endWindowsHelpersNow, spawnHelper } from './helper-processes.ts'
import type { HelperOptions } from './mac-helper.ts'
import { verifyWindowsHelperSigner } from './signer.ts'

const maxRestarts = 3
const restartDelayMs = 1000
/** A helper that exits sooner than this has failed to start. */
const earlyExitMs = 10_000

/** Runs the helper on Windows, and retries up to three times if it fails to start. */
export function createWindowsHelper(options: HelperOptions) {
  const { environment, reporting, writeOverlayLog, spawned, spawn = spawnHelper } = options
  const { platform } = environment
  const isWindows = platform === 'win32'
  let helper: ChildProcessWithoutNullStreams | null = null
  let restartCount = 0
  let restartTimer: NodeJS.Timeout | undefined
  /** Incremented by every launch and kill, so that an older launch still in its signer check gives up. */
  let turn = 0

  async function launchWindowsHelper(args: readonly string[] = []): Promise<void> {
    if (!isWindows) {
      console.error('Overlay only supported on Windows')
      return
    }
    writeOverlayLog('launching Windows overlay')
    if (helper && !helper.killed) return
    const ownTurn = ++turn
    await endWindowsHelpers(writeOverlayLog)
    const exePath = resolveWindowsHelperPath(environment)
    if (!existsSync(exePath)) {
      writeOverlayLog('overlay exe missing', { exePath })
      return
    }
    const trusted = await verifyWindowsHelperSigner(environment, exePath)
    if (ownTurn !== turn) return
    if (trusted) start(exePath, args)
    else writeOverlayLog('overlay launch blocked: packaged signer verification failed', { exePath })
  }

  function start(exePath: string, args: readonly string[]): void {
    const startTime = Date.now()
    const started = spawn(exePath, args)
    helper = started
    writeOverlayLog('overlay process started', { exePath, pid: started.pid, args })
    spawned(started)
    started.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
      const text = chunk.trimEnd()
      if (text) writeOverlayLog('overlay stderr', { text })
    })
    started.on('error', (error) => {
      reporting.reportEvent('native_helper_crashed', { platform, error: error.message })
      const extra = { platform, exePath }
      reporting.reportError(error, { domain: 'infra', component: 'native_helper', extra })
      if (helper !== started) return
      helper = null
      scheduleWindowsHelperRestart(args, `spawn-error:${error.message}`)
    })
    started.on('exit', (code, signal) => {
      const livedForMs = Date.now() - startTime
      writeOverlayLog('overlay process exited', { code, signal, livedForMs })
      if (helper !== started) return
      helper = null
      reporting.reportError(new Error(`Native helper exited: code=${code} signal=${signal}`), {
        domain: 'infra',
        component: 'native_helper',
        extra: { platform, code, signal, livedForMs },
      })
      if (livedForMs < earlyExitMs) scheduleWindowsHelperRestart(args, 'early-exit')
      else restartCount = 0
    })
  }

  function scheduleWindowsHelperRestart(args: readonly string[], reason: string): void {
    if (restartCount >= maxRestarts) {
      writeOverlayLog('overlay restart limit reached', { reason, attempts: restartCount })
      return
    }
    restartCount++
    clearTimeout(restartTimer)
    restartTimer = setTimeout(() => void launchWindowsHelper(args), restartDelayMs * restartCount)
  }

  function killWindowsHelpers(): void {
    if (!isWindows) return
    endOwnHelper()
    writeOverlayLog('killed all overlay helper processes', { pids: endWindowsHelpersNow(writeOverlayLog) })
  }

  /** Also cancels a pending launch or restart. */
  function endOwnHelper(): void {
    turn++
    clearTimeout(restartTimer)
    if (helper && !helper.killed) helper.kill()
    helper = null
  }

  function restartWindowsHelper(args: readonly string[]): void {
    if (isWindows) {
      writeOverlayLog('restarting overlay helper', { args })
      endOwnHelper() // the launch kills any others
      restartCount = 0
    }
    void launchWindowsHelper(args)
  }

  return { launchWindowsHelper, killWindowsHelpers, restartWindowsHelper }
}
